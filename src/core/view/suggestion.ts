/**
 * Whether a text file reads like long prose, so that the reading preset is worth offering. A guess never changes the
 * display, and it costs no reading: it looks at the first lines that opening the file brought along. Every signal takes
 * time in proportion to its line, since a line may be the whole first screen.
 */

import { namesLevel } from '../text/log-levels.ts';

interface Signal {
  readonly name: string;
  readonly weight: number;
  readonly matches: (line: string) => boolean;
}

export interface SniffResult {
  readonly form: 'log' | 'prose';
  readonly confident: boolean;
  /** Names of the signals that were strong. */
  readonly hits: readonly string[];
}

/** What to tell the person. */
export interface PresetSuggestion {
  readonly text: string;
  readonly reason: string;
}

export interface SuggestionContext {
  readonly sampleLines?: readonly unknown[] | null;
  readonly currentPreset?: string | null;
  /** The user sent the suggestion away for this file before. */
  readonly dismissed?: boolean;
}

/** The leading lines that are looked at. */
export const SNIFF_LINES = 200;

/** The difference of scores from which a verdict is worth showing. */
const CONFIDENT_MARGIN = 4;

/** Shares of the lines: below the first a signal is chance, above the second it is named to the user. */
const COUNTS_ABOVE = 0.1;
const STRONG_ABOVE = 0.3;

/** Lines this even in length look like a log. The lowest weight, because verse and subtitles are even too. */
const UNIFORM = { name: 'uniform-length', weight: 1, below: 0.35 };

const pattern = (expression: RegExp) => (line: string) => expression.test(line);

const LOG_SIGNALS: readonly Signal[] = [
  {
    name: 'timestamp',
    weight: 3,
    matches: pattern(/^\s*[[(]?(?:\d{4}[-/]\d{2}[-/]\d{2}|\d{2}:\d{2}:\d{2})/),
  },
  {
    name: 'level',
    weight: 2,
    matches: namesLevel,
  },
  { name: 'json', weight: 3, matches: (line) => line.trim().startsWith('{') && line.trim().endsWith('}') },
  { name: 'logger', weight: 1, matches: pattern(/[[(][\w.$-]+(?:\[\d+\])?[\])]\s/) },
  { name: 'kv', weight: 2, matches: hasTwoPairs },
  { name: 'ip', weight: 3, matches: isRequest },
  {
    name: 'stack',
    weight: 2,
    matches: pattern(/^\s+at\s+[\w.$<>]+\(|^\s*(?:Caused by|Traceback \(most recent call last\)):/),
  },
];

const PROSE_SIGNALS: readonly Signal[] = [
  { name: 'cjk-sentence', weight: 3, matches: (line) => /[。！？…][」』”’"）)]{0,2}$/.test(line.trimEnd()) },
  {
    name: 'cjk-dense',
    weight: 2,
    matches: (line) => line.length >= 8 && (line.match(/[\u4e00-\u9fff]/g)?.length ?? 0) > line.length / 2,
  },
  { name: 'indent', weight: 2, matches: pattern(/^\u3000{1,2}\S/) },
  {
    name: 'latin-sentence',
    weight: 2,
    matches: (line) => /[.!?]["')]?$/.test(line.trimEnd()) && line.split(/\s+/).length >= 8,
  },
  {
    name: 'chapter',
    weight: 3,
    matches: pattern(
      /^\s*(?:第\s*[\d零一二三四五六七八九十百千万]+\s*[章回节卷篇部]|[Cc]hapter\s+\d|#{1,3}\s+\S)/,
    ),
  },
];

/** Null where there is nothing to offer. */
export function suggestPreset(context: SuggestionContext): PresetSuggestion | null {
  const { sampleLines, currentPreset = 'plain', dismissed = false } = context;
  if (dismissed || currentPreset !== 'plain' || !sampleLines?.length) return null;
  const { form, confident, hits } = sniffContent(sampleLines);
  if (form !== 'prose' || !confident) return null;
  const reason = hits.length > 0 ? `内容特征：${hits.join('、')}` : '内容特征倾向明显';
  return { text: '像是长篇正文 · 切到阅读排版', reason };
}

/** Scores both sides on signals of their own: code and tables resemble neither and get no verdict. */
export function sniffContent(lines?: readonly unknown[] | null): SniffResult {
  const sample = (lines ?? [])
    .slice(0, SNIFF_LINES)
    .filter((line): line is string => typeof line === 'string' && line.trim() !== '');
  if (sample.length === 0) return { form: 'log', confident: false, hits: [] };
  const log = score(LOG_SIGNALS, sample);
  const prose = score(PROSE_SIGNALS, sample);
  const uniform = isUniform(sample.map((line) => line.length));
  const logScore = log.total + (uniform ? UNIFORM.weight : 0);
  return {
    form: logScore > prose.total ? 'log' : 'prose',
    confident: Math.abs(logScore - prose.total) >= CONFIDENT_MARGIN,
    hits: [...log.hits, ...prose.hits, ...(uniform ? [UNIFORM.name] : [])],
  };
}

function score(signals: readonly Signal[], sample: readonly string[]): { total: number; hits: string[] } {
  const rated = signals
    .map((signal) => ({ ...signal, rate: sample.filter(signal.matches).length / sample.length }))
    .filter(({ rate }) => rate > COUNTS_ABOVE);
  return {
    total: rated.reduce((total, { weight, rate }) => total + weight * rate, 0),
    hits: rated.filter(({ rate }) => rate > STRONG_ABOVE).map(({ name }) => name),
  };
}

function isUniform(lengths: readonly number[]): boolean {
  const mean = average(lengths);
  const deviation = Math.sqrt(average(lengths.map((length) => (length - mean) ** 2)));
  return deviation / mean < UNIFORM.below;
}

const average = (values: readonly number[]) => values.reduce((sum, value) => sum + value, 0) / values.length;

/**
 * Two key=value pairs in a row; a value is a quoted text or runs to the next white space. The line is cut first: one
 * expression for all of it would try every key against the rest of the line.
 */
function hasTwoPairs(line: string): boolean {
  const words = line.split(/\s+/);
  if (words.some((word, i) => i > 0 && /^\w+=/.test(word) && /\w=./.test(words[i - 1]!))) return true;
  const pieces = line.split('"');
  return pieces.some((piece, i) => i > 1 && /^\s+\w+=/.test(piece) && /\w=$/.test(pieces[i - 2]!));
}

/** An address and after it a request. The first address decides: what follows a later one follows it too. */
function isRequest(line: string): boolean {
  const address = /\b\d{1,3}(?:\.\d{1,3}){3}\b/.exec(line);
  if (!address) return false;
  return /\b(?:GET|POST|PUT|DELETE|HEAD|PATCH|HTTP\/\d)/.test(line.slice(address.index + address[0].length));
}
