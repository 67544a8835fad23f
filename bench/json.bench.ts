/**
 * Reading JSON of 20 MB: the parser, which keeps every literal, against the platform's reader, which does not; and how
 * long the page is deaf to input while such a text is expanded.
 */
import { parseJson } from '../src/core/json/parser.ts';
import type { JsonPage } from '../test/json/page.ts';
import { startJsonSite } from '../test/json/site.ts';

declare const jsonPage: JsonPage;

export const name = 'JSON of 20 MB';

const CHARS = 20_000_000;
const ROUNDS = 7;

export async function run(): Promise<void> {
  const texts = {
    records: list((i) => ({
      id: i,
      name: `用户 ${i}`,
      on: i % 3 === 0,
      at: [i / 7, null],
      note: 'a "quoted" note\n',
    })),
    numbers: list((i) => (i * 7919) % 1e8),
  };
  for (const [kind, text] of Object.entries({
    ...texts,
    indented: JSON.stringify(JSON.parse(texts.records), null, 2),
  })) {
    const [platform, ours] = fastest([() => JSON.parse(text), () => parseJson(text)]) as [number, number];
    console.log(`  parsing ${kind.padEnd(9)} ${(ours / platform).toFixed(2)} × JSON.parse (aim: at most 4)`);
  }
  const site = await startJsonSite(process.cwd());
  try {
    const { deafMs, directMs } = await site.page.evaluate(() => jsonPage.read());
    console.log(
      `  expanding: input waits ${deafMs.toFixed(0)} ms at most (aim: 50), of ${directMs.toFixed(0)} ms of work`,
    );
  } finally {
    await site.close();
  }
}

function list(item: (index: number) => unknown): string {
  const items: string[] = [];
  for (let chars = 0, i = 0; chars < CHARS; i++) {
    items.push(JSON.stringify(item(i)));
    chars += items[i]!.length + 1;
  }
  return `[${items.join(',')}]`;
}

/** They take turns, so that what else the machine does meets both. */
function fastest(works: readonly (() => unknown)[]): number[] {
  const times = works.map(() => Number.POSITIVE_INFINITY);
  for (let round = 0; round < ROUNDS; round++) {
    for (const [i, work] of works.entries()) {
      const started = performance.now();
      work();
      times[i] = Math.min(times[i]!, performance.now() - started);
    }
  }
  return times;
}
