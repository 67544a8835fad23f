/** Which files are Markdown, how much of one is rendered as a document, and the reading of its whole text. */

/** Beyond any of these the plain text is shown, never a part of the document. */
export const MARKDOWN_PREVIEW_LIMITS = Object.freeze({
  maxBytes: 4 * 1024 * 1024,
  maxLines: 20_000,
  /** Block and inline tokens together. */
  maxTokens: 60_000,
  /** Lines asked for in one read. */
  batchLines: 512,
});

/** Chinese sentences with the limit and the next step. */
export const MARKDOWN_REFUSALS = {
  bytes: `Markdown 渲染上限为 ${MARKDOWN_PREVIEW_LIMITS.maxBytes / 2 ** 20} MiB，请使用原文视图阅读完整文件`,
  lines: `Markdown 渲染上限为 ${MARKDOWN_PREVIEW_LIMITS.maxLines} 行，请使用原文视图阅读完整文件`,
  tooMuch: 'Markdown 超出渲染上限，请使用原文视图阅读完整文件',
  tokens: 'Markdown 结构过于复杂，请使用原文视图阅读',
  unread: '读取 Markdown 失败：未收到文本行',
  notText: 'Markdown 内容必须是字符串',
};

export const isMarkdownFile = (name = '') => /\.(?:md|markdown)$/i.test(name);

/** What reading a file asks of the bridge. */
export interface LineReader {
  readLines(
    path: string,
    start: number,
    count: number,
  ): Promise<{ readonly lines?: readonly string[]; readonly error?: string }>;
}

export interface MarkdownSource {
  readonly source: string;
  readonly lineCount: number;
}

/**
 * Reads a file to its end: only a reply without lines is the end, a short one is not. Null when the caller has lost
 * interest meanwhile; a limit or a failed read is an error with a sentence to show.
 */
export async function readMarkdownSource(
  api: LineReader,
  path: string,
  bytes: number,
  isCurrent: () => boolean = () => true,
): Promise<MarkdownSource | null> {
  const { maxBytes, maxLines, batchLines } = MARKDOWN_PREVIEW_LIMITS;
  if (bytes > maxBytes) throw new Error(MARKDOWN_REFUSALS.bytes);
  const lines: string[] = [];
  let chars = 0;
  while (isCurrent()) {
    const reply = await api.readLines(path, lines.length, batchLines);
    if (!isCurrent()) break;
    if (reply.error) throw new Error(reply.error);
    if (!reply.lines) throw new Error(MARKDOWN_REFUSALS.unread);
    if (reply.lines.length === 0) return { source: lines.join('\n'), lineCount: lines.length };
    for (const line of reply.lines) chars += line.length + 1;
    if (lines.length + reply.lines.length > maxLines || chars > maxBytes) {
      throw new Error(MARKDOWN_REFUSALS.tooMuch);
    }
    lines.push(...reply.lines);
  }
  return null;
}
