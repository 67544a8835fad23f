/**
 * What an EQ field draws. Word keeps only its code: in Chinese documents mostly characters over each other, such as a tick in
 * a box or a number in a ring.
 */

const FUNCTION = /\\([a-z])(?:\\[a-z]+ *\d*)* *\(([^()]*)\)/gi;
/** Functions in each other: what stands deeper is no sign. */
const MOST_DEPTH = 5;
/** A longer code draws no sign either. */
const LONGEST_CODE = 300;

/** Empty for any other field. */
export function signOfField(code: string): string {
  if (code.length > LONGEST_CODE) return '';
  const [, equation] = /^\s*eq\s+(.*)$/is.exec(code) ?? [];
  let drawn = equation?.replace(/\\\* *(?:"[^"]*"|\S+)/g, '') ?? '';
  for (let depth = 0; depth < MOST_DEPTH; depth += 1) {
    drawn = drawn.replace(FUNCTION, (_, name: string, list: string) => {
      const parts = list.split(/[,;]/).map((part) => part.trim());
      if (/f/i.test(name)) return parts.join('/');
      return (/o/i.test(name) && (overlaid(parts) ?? overlaid(parts.toReversed()))) || parts.join('');
    });
  }
  return drawn.includes('\\') ? '' : drawn.trim();
}

/** By what stands in the ring. */
const RINGED = new Map(
  [...'①②③④⑤⑥⑦⑧⑨⑩⑪⑫⑬⑭⑮⑯⑰⑱⑲⑳㊀㊁㊂㊃㊄㊅㊆㊇㊈㊉'].map((sign) => [sign.normalize('NFKC'), sign] as const),
);

function overlaid([around = '', within = '']: readonly string[]): string | undefined {
  if (/^[○〇◯]$/.test(around)) return RINGED.get(within.normalize('NFKC'));
  if (!/^[□☐▢]$/.test(around)) return undefined;
  return /^[√✓✔]$/.test(within) ? '☑' : /^[×✕✗xX]$/.test(within) ? '☒' : undefined;
}
