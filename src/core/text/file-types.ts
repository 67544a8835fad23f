/**
 * The file types the system features: the one source of the open dialog's groups, the folder listings and the
 * gate of command-line arguments. Any other file opens too, as text; it only gets no extra treatment.
 */

export interface DialogFilterGroup {
  readonly name: string;
  /** Without dots; "*" stands for any file. */
  readonly extensions: readonly string[];
}

/** Only types that open fully: legacy Word documents and SVG pictures aren't among them. */
export const OPENABLE_EXTENSIONS: readonly string[] = Object.freeze([
  ...['epub', 'docx', 'pdf'],
  ...['png', 'jpg', 'jpeg', 'webp', 'gif', 'bmp', 'avif'],
  ...['txt', 'md', 'markdown', 'log', 'jsonl', 'ndjson', 'json', 'json5', 'jsonc', 'out'],
  ...['csv', 'tsv'],
]);

/** Chosen by what a person is looking for, not by domain: one extension may stand in several groups. */
const DIALOG_GROUPS: readonly DialogFilterGroup[] = [
  { name: '电子书与文档', extensions: ['epub', 'docx', 'pdf', 'txt', 'md', 'markdown'] },
  { name: '日志与大文件', extensions: ['log', 'txt', 'jsonl', 'ndjson', 'out'] },
  { name: '表格', extensions: ['csv', 'tsv'] },
  { name: 'JSON', extensions: ['json', 'json5', 'jsonc', 'jsonl', 'ndjson'] },
  { name: 'EPUB', extensions: ['epub'] },
  { name: 'Word 文档', extensions: ['docx'] },
  { name: 'PDF', extensions: ['pdf'] },
  { name: '图片', extensions: ['png', 'jpg', 'jpeg', 'webp', 'gif', 'bmp', 'avif'] },
  { name: '文本', extensions: ['txt', 'md', 'markdown'] },
];

/** The lower-case extension of a file name or path; "" when it has none (a hidden file's name is no extension). */
export function extensionOf(name = ''): string {
  const segment = name.slice(Math.max(name.lastIndexOf('/'), name.lastIndexOf('\\')) + 1);
  const dot = segment.lastIndexOf('.');
  return dot > 0 ? segment.slice(dot + 1).toLowerCase() : '';
}

/** Whether the name's extension is a featured one. */
export function isOpenable(name = ''): boolean {
  return OPENABLE_EXTENSIONS.includes(extensionOf(name));
}

/** The open dialog's type list. The dialog preselects the first group, so it starts by showing all files. */
export function dialogFilters(): DialogFilterGroup[] {
  const featured = DIALOG_GROUPS.map(({ name, extensions }) => ({
    name,
    extensions: extensions.filter((ext) => OPENABLE_EXTENSIONS.includes(ext)),
  }));
  return [
    { name: '所有文件', extensions: ['*'] },
    ...featured.filter((group) => group.extensions.length > 0),
  ];
}

const PICTURE_TYPES: ReadonlyMap<string, string> = new Map([
  ['png', 'image/png'],
  ['jpg', 'image/jpeg'],
  ['jpeg', 'image/jpeg'],
  ['gif', 'image/gif'],
  ['webp', 'image/webp'],
  ['svg', 'image/svg+xml'],
  ['avif', 'image/avif'],
  ['bmp', 'image/bmp'],
]);

/** The content type by the file's name; undefined for what is no picture. */
export const pictureTypeOf = (name: string): string | undefined => PICTURE_TYPES.get(extensionOf(name));
