/**
 * Texts of which every match of an expression holds at least one, so that lines without them need no test. It reads
 * ECMA-262 patterns without the Unicode modes. Whatever it isn't sure of gives no text, never a wrong one.
 */

/** `null`: nothing is known about the matches. */
export type RequiredTexts = readonly string[] | null;

const MAX_TEXTS = 8;
/** Escapes that stand for one character of several, or for a place. */
const CLASS_ESCAPES = 'dDwWsS';
const PLACE_ESCAPES = 'bB';
const CONTROL_ESCAPES: Readonly<Record<string, string>> = { t: '\t', r: '\r', v: '\v', f: '\f' };
const QUANTIFIER = /[*+?]\??|\{(\d+)(,\d*)?\}\??/y;

/** What is known of a part of the pattern: the one text it matches, or texts of which each match holds one. */
interface Part {
  readonly exact?: string;
  readonly texts: RequiredTexts;
}

const UNKNOWN: Part = { texts: null };
const PLACE: Part = { exact: '', texts: null };

/** Thrown at syntax that is rare and easy to misread. */
class Unsure extends Error {}

export function requiredTexts(pattern: string): RequiredTexts {
  try {
    return partTexts(readAlternatives({ pattern, at: 0 }));
  } catch (error) {
    if (error instanceof Unsure) return null;
    throw error;
  }
}

interface Reader {
  readonly pattern: string;
  at: number;
}

function partTexts({ exact, texts }: Part): RequiredTexts {
  return exact ? [exact] : texts;
}

function readAlternatives(reader: Reader): Part {
  const alternatives = [readSequence(reader)];
  while (reader.pattern[reader.at] === '|') {
    reader.at++;
    alternatives.push(readSequence(reader));
  }
  if (alternatives.length === 1) return alternatives[0]!;
  const texts = alternatives.map(partTexts);
  const known = texts.every((each) => each !== null) ? [...new Set(texts.flat())] : [];
  return { texts: known.length > 0 && known.length <= MAX_TEXTS ? known : null };
}

function readSequence(reader: Reader): Part {
  const { pattern } = reader;
  const found: (readonly string[])[] = [];
  let run = '';
  let allExact = true;
  const endRun = () => {
    if (run) found.push([run]);
    run = '';
    allExact = false;
  };

  while (reader.at < pattern.length && pattern[reader.at] !== '|' && pattern[reader.at] !== ')') {
    const part = readAtom(reader);
    const times = readQuantifier(reader);
    if (times === 'once') {
      if (part.exact !== undefined) {
        run += part.exact;
        continue;
      }
    } else if (times === 'repeated' && part.exact !== undefined) {
      run += part.exact;
    }
    endRun();
    if (times !== 'optional' && part.exact === undefined && part.texts) found.push(part.texts);
  }
  if (allExact) return { exact: run, texts: null };
  endRun();
  return { texts: mostSelective(found) };
}

/** The longer the shortest text, the fewer lines hold one. */
function mostSelective(found: readonly (readonly string[])[]): RequiredTexts {
  const shortest = (texts: readonly string[]) => Math.min(...texts.map((text) => text.length));
  return found.reduce<RequiredTexts>(
    (best, texts) => (best === null || shortest(texts) > shortest(best) ? texts : best),
    null,
  );
}

function readQuantifier(reader: Reader): 'once' | 'optional' | 'repeated' {
  QUANTIFIER.lastIndex = reader.at;
  const match = QUANTIFIER.exec(reader.pattern);
  if (!match) return 'once';
  reader.at += match[0].length;
  const optional = match[0][0] === '{' ? Number(match[1]) === 0 : match[0][0] !== '+';
  return optional ? 'optional' : 'repeated';
}

function readAtom(reader: Reader): Part {
  const character = reader.pattern[reader.at++]!;
  if (character === '(') return readGroup(reader);
  if (character === '[') return readClass(reader);
  if (character === '\\') return readEscape(reader);
  if (character === '.') return UNKNOWN;
  if (character === '^' || character === '$') return PLACE;
  return { exact: character, texts: null };
}

function readGroup(reader: Reader): Part {
  const [opening, kind] = /^(?:\?(:|<?[=!]|<[^>]*>))?/.exec(reader.pattern.slice(reader.at))!;
  if (!opening && reader.pattern[reader.at] === '?') throw new Unsure();
  reader.at += opening.length;
  const content = readAlternatives(reader);
  if (reader.pattern[reader.at++] !== ')') throw new Unsure();
  const looksAround = kind !== undefined && /^<?[=!]$/.test(kind);
  return looksAround ? PLACE : content;
}

function readClass(reader: Reader): Part {
  const { pattern } = reader;
  while (pattern[reader.at] !== ']') {
    if (reader.at >= pattern.length) throw new Unsure();
    reader.at += pattern[reader.at] === '\\' ? 2 : 1;
  }
  reader.at++;
  return UNKNOWN;
}

function readEscape(reader: Reader): Part {
  const character = reader.pattern[reader.at++] ?? '';
  if (CLASS_ESCAPES.includes(character)) return UNKNOWN;
  if (PLACE_ESCAPES.includes(character)) return PLACE;
  if (character in CONTROL_ESCAPES) return { exact: CONTROL_ESCAPES[character]!, texts: null };
  const code = /^(?:x([\da-f]{2})|u([\da-f]{4}))/i.exec(reader.pattern.slice(reader.at - 1));
  if (code) {
    reader.at += code[0].length - 1;
    return { exact: String.fromCharCode(Number.parseInt(code[1] ?? code[2]!, 16)), texts: null };
  }
  // A back reference, an octal code, a control letter, or a letter that may mean something one day.
  if (/[\da-z]/i.test(character) || character === '') throw new Unsure();
  return { exact: character, texts: null };
}
