/**
 * The file types the system features: the one source of the open dialog's groups, the folder listings and the
 * gate of command-line arguments. Any other file opens too, as text; it only gets no extra treatment.
 */

import { type Domain, domainOf, type ParserKind } from './domains.ts';

export interface FileType {
  /** Lower case, without the dot. */
  readonly ext: string;
  readonly label: string;
  /** What kind detection answers for a file with this extension. */
  readonly kind: Exclude<ParserKind, 'doc-legacy'>;
}

export interface DialogFilterGroup {
  readonly name: string;
  /** Without dots; "*" stands for any file. */
  readonly extensions: readonly string[];
}

function fileType(ext: string, label: string, kind: FileType['kind']): FileType {
  return Object.freeze({ ext, label, kind });
}

/** Only types that open fully: legacy Word documents and SVG pictures aren't among them. */
export const FILE_TYPES: readonly FileType[] = Object.freeze([
  fileType('epub', 'EPUB 电子书', 'epub'),
  fileType('docx', 'Word 文档', 'docx'),
  fileType('pdf', 'PDF 文档', 'pdf'),
  fileType('png', 'PNG 图片', 'image'),
  fileType('jpg', 'JPEG 图片', 'image'),
  fileType('jpeg', 'JPEG 图片', 'image'),
  fileType('webp', 'WebP 图片', 'image'),
  fileType('gif', 'GIF 图片', 'image'),
  fileType('bmp', 'BMP 图片', 'image'),
  fileType('avif', 'AVIF 图片', 'image'),
  fileType('txt', '纯文本', 'text'),
  fileType('md', 'Markdown 文档', 'text'),
  fileType('markdown', 'Markdown 文档', 'text'),
  fileType('log', '日志文件', 'text'),
  fileType('jsonl', 'JSON Lines', 'text'),
  fileType('ndjson', 'NDJSON', 'text'),
  fileType('json', 'JSON', 'text'),
  fileType('json5', 'JSON5', 'text'),
  fileType('jsonc', 'JSON（带注释）', 'text'),
  fileType('out', '输出文件', 'text'),
  fileType('csv', 'CSV 表格', 'table'),
  fileType('tsv', 'TSV 表格', 'table'),
]);

export const OPENABLE_EXTENSIONS: readonly string[] = Object.freeze(FILE_TYPES.map((type) => type.ext));

/** The application offers itself for any file in the system's open-with list. */
export const OPEN_ANY_FILE = true;

/** Declared types that can't be opened yet. */
export const NOT_YET_OPENABLE: readonly FileType[] = Object.freeze([]);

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

export interface TypeWithDomain {
  readonly ext: string;
  readonly label: string;
  readonly domain: Domain;
}

export function typesWithDomain(): TypeWithDomain[] {
  return FILE_TYPES.map(({ ext, label }) => ({ ext, label, domain: domainOf(`x.${ext}`) }));
}

export function domainsCovered(): Domain[] {
  return [...new Set(typesWithDomain().map((type) => type.domain))];
}
