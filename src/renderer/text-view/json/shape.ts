/** What the start of a file tells about its JSON: judged at once, so that opening a file never waits for it. */

import { type DetectOptions, detectJsonShape, type JsonShapeDetection } from '../../../core/json/detect.ts';
import { JsonSyntaxError } from '../../../core/json/faults.ts';
import { canExpandWhole } from '../../../core/json/json-limits.ts';
import { parseJson } from '../../../core/json/parser.ts';

/** UTF-16 units that the page parses in some milliseconds. */
const MAX_START_CHARS = 1 << 18;

/** What a text may lack of its last literal when it is cut anywhere. */
const CUT_LITERAL_CHARS = 12;

/**
 * Judges a file by its first lines; with `exact` they are all it has. A text of which only the end can tell whether it
 * is one JSON value counts as one: without `valid`, since nobody has tested it, and it must not be called broken.
 */
export function shapeOfStart(
  lines: readonly string[],
  { exact = false, ...file }: DetectOptions,
): JsonShapeDetection {
  const text = lines.join('\n');
  const start = text.slice(0, MAX_START_CHARS);
  const sample = start.split('\n');
  if (start.length < text.length && sample.length > 1) sample.pop();
  if (exact && start === text) return detectJsonShape(sample, { ...file, exact });
  // A fault before the end of the sample is the fault of the whole text, too. Many a log begins with a bracket.
  if (!mayBeOneValue(start)) {
    return detectJsonShape(sample, { name: file.name, exact: /\.json[5c]?$/i.test(file.name ?? '') });
  }
  const byLines = canExpandWhole(file.byteSize ?? 0) ? null : detectJsonShape(sample, file);
  if (byLines?.shape === 'lines' || byLines?.shape === 'embedded') return byLines;
  return {
    shape: 'whole',
    confident: true,
    hitRate: 1,
    reason: '开头是一个 JSON，切换时会读完全文',
    sampled: sample.length,
    embeddedLines: 0,
  };
}

/** Whether the text is right JSON as far as it goes: it may only have been cut off. */
function mayBeOneValue(start: string): boolean {
  if (!/^\s*[{[]/.test(start)) return false;
  try {
    parseJson(start);
    return true;
  } catch (fault) {
    if (!(fault instanceof JsonSyntaxError)) throw fault;
    return fault.code.startsWith('unclosed') || fault.pos > start.length - CUT_LITERAL_CHARS;
  }
}
