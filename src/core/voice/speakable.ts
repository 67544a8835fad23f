/** What of a text is spoken. The places of all characters stay as they are, so that a spoken sentence can be marked. */

/**
 * Control characters, arrows, symbols and emoji: the speech engine fails a whole sentence on some of them. Tabs and line
 * ends stay.
 */
const SAFETY_RE =
  /[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f\u200b-\u200f\u202a-\u202e\u2060-\u2064\u2190-\u21ff\u2300-\u23ff\u2600-\u27bf\u2b00-\u2bff\ufeff\u{1f000}-\u{1faff}]|[\ufe00-\ufe0f]/gu;

/** As long as the line: each of these characters becomes blanks of its own length. */
export function cleanLineForSpeech(line: unknown): string {
  return typeof line === 'string' ? line.replace(SAFETY_RE, ({ length }) => ' '.repeat(length)) : '';
}

/** Before the first word of a sentence: blanks, and what closes the sentence before. */
export const BEFORE_WORDS = /^[\s”’」』）)]*/;

/**
 * The text as the speech engine can take it. It drops English words that touch a quote, a dash or a slash, and a run of
 * some hundred marks or blanks ends its process.
 */
export function speakable(text: string): string {
  return text
    .normalize('NFKC')
    .replace(/[‘’]/g, "'")
    .replace(/[^\p{L}\p{M}\p{N}'\-,.;:!?。、]|(?<!\p{L})'|'(?!\p{L})/gu, ' ')
    .replace(/([,.;:!?。、])[\s,.;:!?。、]+/g, '$1 ')
    .replace(/-{2,}/g, ' ')
    .replace(/\s+/g, ' ')
    .trim();
}
