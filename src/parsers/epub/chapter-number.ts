/** Numbers of chapters: 第三章, Chapter III, 3.2. They are the same however they are written. */

export interface Numbered {
  /** What stands behind the number. */
  readonly name: string;
  /** The word for what is numbered, such as 章; empty where there is none. */
  readonly unit: string;
  /** In digits, with dots between its parts; empty where there is none. */
  readonly number: string;
}

export function isSameNumber(one: Numbered, other: Numbered): boolean {
  const isSameUnit = one.unit === other.unit || one.unit === '' || other.unit === '';
  return isSameUnit && one.number !== '' && one.number === other.number;
}

const CHINESE = '[\\d〇零一二两三四五六七八九十百千万]+';
const PARTS = '\\d+(?:[.．]\\d+)+';
const NUMBER = new RegExp(
  `^\\s*(?:第\\s*(${PARTS}|${CHINESE})\\s*([章回节卷部篇集折幕话])|` +
    `(chapter|part|book)\\s+(${PARTS}|\\d+|[ivxlc]+)\\b|` +
    `(${PARTS}|(?:${CHINESE}|[ivxlc]+)(?=[\\s.．、:：])))`,
  'i',
);

export function cutNumber(text: string): Numbered {
  const [written = '', chinese, unit, word, counted, bare] = NUMBER.exec(text) ?? [];
  return {
    name: text.slice(written.length),
    unit: unit ?? word?.toLowerCase() ?? '',
    number: inDigits(chinese ?? counted ?? bare ?? ''),
  };
}

/** Whether a text is a number and nothing else. */
export function isNumber(text: string): boolean {
  const { name, number } = cutNumber(`${text} `);
  return number !== '' && name.trim() === '';
}

const CHINESE_DIGITS = '零一二三四五六七八九';
const CHINESE_TENS = '个十百千万';
const ROMAN: Readonly<Record<string, number>> = { i: 1, v: 5, x: 10, l: 50, c: 100 };

function inDigits(numeral: string): string {
  if (/^[\d.．]*$/.test(numeral)) {
    return numeral
      .split(/[.．]/)
      .map((part) => part.replace(/^0+(?=\d)/, ''))
      .join('.');
  }
  if (/^[ivxlc]+$/i.test(numeral)) {
    const values = Array.from(numeral.toLowerCase(), (letter) => ROMAN[letter]!);
    return String(
      values.reduce((sum, value, at) => sum + (value < (values[at + 1] ?? 0) ? -value : value), 0),
    );
  }
  let [sum, last] = [0, 0];
  for (const character of numeral.replaceAll('〇', '零').replaceAll('两', '二')) {
    const tens = CHINESE_TENS.indexOf(character);
    if (tens > 0) [sum, last] = [sum + (last || 1) * 10 ** tens, 0];
    else last = last * 10 + (/\d/.test(character) ? Number(character) : CHINESE_DIGITS.indexOf(character));
  }
  return String(sum + last);
}
