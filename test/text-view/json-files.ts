// JSON files in every shape the text view meets.
import type { GeneratedFile } from './files.ts';

/**
 * Splits the text once and answers from that array. A text that ends in a newline counts an empty
 * last line, and an index past the end gives undefined in spite of the type.
 */
const fileOf = (path: string, text: string): GeneratedFile => {
  const lines = text.split('\n');
  return { path, lines: lines.length, lineAt: (line) => lines[line]! };
};

/**
 * The id decides the shape: order 0 has one item, is a member and is 'new'; order 3 has four items
 * and is 'new' again.
 */
const order = (id: number) => ({
  id,
  客户: { 姓名: `顾客 ${id}`, email: `reader${id}@example.com`, 会员: id % 3 === 0 },
  items: Array.from({ length: 1 + (id % 4) }, (_, i) => ({
    sku: `SKU-${id}-${i}`,
    price: 12.5 * (i + 1),
    note: null,
  })),
  status: ['new', 'paid', 'sent'][id % 3],
});

const orders = (count: number) => Array.from({ length: count }, (_, id) => order(id));

/** Its lines are not those of the formatted text: four spaces, and short lists in one line. */
const prettyText = JSON.stringify({ version: 2, orders: orders(400) }, null, 4).replace(
  /\{\s+"sku": (.*),\s+"price": (.*),\s+"note": null\s+\}/g,
  '{ "sku": $1, "price": $2, "note": null }',
);

const row = (line: number): string => {
  const event = {
    time: `05:${line % 60}`,
    level: line % 7 ? 'INFO' : 'ERROR',
    id: line,
    message: `请求 ${line}`,
  };
  // Some stretches of the log say much more than others, so that no estimate holds.
  const detail =
    Math.floor(line / 700) % 3 === 0 ? { trace: Array.from({ length: line % 40 }, (_, i) => i) } : {};
  // Rows 0 to 699 carry a trace, as do 2100 to 2799 and so on, with `line % 40` entries; elsewhere
  // the empty object adds no key at all.
  return JSON.stringify({ ...event, ...detail });
};

export const jsonFiles = {
  pretty: fileOf('/orders.json', prettyText),
  noted: fileOf(
    '/ids.json',
    '{"id": 12345678901234567890, "name": "大整数", "tags": ["a", "b"], "name": "重复的键", "on": true, "none": null}',
  ),
  broken: fileOf(
    '/broken.json',
    prettyText.replace('"status": "paid"\n        },', '"status": "paid",\n        },'),
  ),
  deep: fileOf('/deep.json', `${'{"a":['.repeat(20)}1, 2${']}'.repeat(20)}`),
  records: { path: '/events.jsonl', lines: 1_000_000, lineAt: row } satisfies GeneratedFile,
  faulty: {
    path: '/faulty.jsonl',
    lines: 5000,
    // Each row from 1000 on ends in a comma before the brace, so 4000 of the 5000 do not parse.
    lineAt: (line) => (line < 1000 ? row(line) : '{"a": 1,}'),
  } satisfies GeneratedFile,
  growing: {
    path: '/growing.jsonl',
    lines: 3000,
    // A fractional length is cut to a whole number: row 250 has two zeros, row 2999 has 29, the
    // first hundred none.
    lineAt: (line) => JSON.stringify({ id: line, list: Array.from({ length: line / 100 }, () => 0) }),
  } satisfies GeneratedFile,
  log: {
    path: '/app.log',
    lines: 5000,
    // Every fifth row has no record; in the others the record stands between plain words, so the
    // row as a whole is not JSON.
    lineAt: (line) =>
      line % 5 === 4 ? `[${line}] 心跳` : `2026-12-30 05:12:0${line % 10} INFO ${row(line)} 完成`,
  } satisfies GeneratedFile,
  readme: fileOf(
    '/README.md',
    Array.from(
      { length: 60 },
      (_, i) => `## 第 ${i + 1} 节\n\n${'山雨欲来，檐下的风铃先响了一声。'.repeat(8)}\n`,
    ).join('\n'),
  ),
  novel: fileOf('/novel.txt', '山雨欲来。\n檐下的风铃先响了一声。'),
  /** 20 MB in one line; made when it is first asked for. */
  get oneLine(): GeneratedFile {
    const note = '这一行说明文字很长 and it goes on for a while, as notes do. '.repeat(28);
    // Each record is order 0 with its own id and a note: 17 rows when formatted, so 170,002 with
    // the two outer brackets.
    const records = Array.from({ length: 10_000 }, (_, id) => ({ ...order(0), id, note }));
    const file = fileOf('/one-line.json', JSON.stringify(records));
    // The value takes the place of the getter, so later uses get the same file and the text is
    // built only once.
    Object.defineProperty(this, 'oneLine', { value: file });
    return file;
  },
};

export type JsonFileName = keyof typeof jsonFiles;
