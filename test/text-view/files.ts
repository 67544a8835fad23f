// Generated files: every line is computed from its number, so that ten million of them take no memory and a test can
// tell what any row must show.

export interface GeneratedFile {
  readonly path: string;
  readonly lines: number;
  readonly lineAt: (line: number) => string;
}

const SENTENCES = [
  '山雨欲来，檐下的风铃先响了一声。',
  '她把信折好，放回信封里，又抽出来看了一遍。',
  '“你听见了吗？”老人问，声音很轻。',
  '河面上浮着一层薄薄的雾，对岸的灯火便像隔了一层纸。',
  '谁也没有说话，只有钟摆在走。',
  '那年冬天来得特别早，第一场雪落下来的时候，稻子还没有收完。',
  '书页翻过去，墨香还留在指尖。',
  'He wrote “wait for me” on the back of the ticket, and never came back.',
];

const paragraph = (line: number, sentences: number) =>
  `【${line + 1}】${Array.from({ length: sentences }, (_, i) => `${SENTENCES[(line * 7 + i * 3) % SENTENCES.length]}`).join('')}`;

/** Long paragraphs, a blank line after every tenth, and one paragraph of some fifty screens. */
export const novel: GeneratedFile = {
  path: '/novel.txt',
  lines: 1200,
  lineAt: (line) => {
    if (line % 10 === 9) return '';
    return line === 400 ? numbered(42_000) : paragraph(line, 3 + ((line * 5) % 9));
  },
};

/** Running text in which every place can be told from any other. */
function numbered(length: number): string {
  let text = '';
  for (let i = 0; text.length < length; i++) text += `第${i}句，${SENTENCES[i % 7]}`;
  return text;
}

const LEVELS = ['INFO', 'INFO', 'DEBUG', 'INFO', 'WARN', 'INFO', 'ERROR'];

export const log = (lines: number): GeneratedFile => ({
  path: `/app-${lines}.log`,
  lines,
  lineAt: (line) =>
    `2026-12-30 05:${String(line % 60).padStart(2, '0')}:12.${line % 1000} [${LEVELS[line % 7]}] worker-${line % 16} 处理请求 #${line + 1} 用时 ${(line * 37) % 900}ms`,
});

const giant = Array.from({ length: 60_000 }, (_, i) => `{"id":${i},"名":"项${i % 97}"},`).join('');

/** A line of more than a million characters among ordinary ones. */
export const longLines: GeneratedFile = {
  path: '/long.json',
  lines: 200,
  lineAt: (line) => (line % 50 === 5 ? giant : `short ${line + 1}`),
};

/** A whole book in one line, longer than the first screen's bytes. */
const oneLine: GeneratedFile = {
  path: '/one.txt',
  lines: 3,
  lineAt: (line) => (line === 0 ? numbered(90_000) : `完 ${line}`),
};

/** Sections divided by more blank lines than a screen of text holds. */
const sparse: GeneratedFile = {
  path: '/sparse.txt',
  lines: 600,
  lineAt: (line) => (line % 120 === 0 ? paragraph(line, 3) : ''),
};

export const files: Record<string, GeneratedFile> = {
  novel,
  log: log(60_000),
  million: log(3_000_000),
  huge: log(10_000_000),
  endless: log(120_000_000),
  long: longLines,
  oneLine,
  sparse,
};
