/** Where sentences end: one rule for the fog, which clears them, and for the voice, which reads them. */

/** As offsets into the text. */
export type Sentence = readonly [from: number, to: number];

/** The sentences that [from, to) meets, whole. Looks no further into the text than they reach. */
export function sentencesIn(text: string, from = 0, to = text.length): Sentence[] {
  const sentences: Sentence[] = [];
  let start = from;
  while (start > 0 && !isBoundary(text, start)) start--;
  while (start < to) {
    let end = start + 1;
    while (end < text.length && !isBoundary(text, end)) end++;
    sentences.push([start, end]);
    start = end;
  }
  return sentences;
}

/** A sentence holds its whole run of closing marks, so it ends where the run does. */
const isBoundary = (text: string, at: number): boolean =>
  endsSentence(text, at - 1) && !endsSentence(text, at);

function endsSentence(text: string, at: number): boolean {
  const mark = text[at];
  if (mark === undefined) return false;
  if ('\n。！？；…'.includes(mark)) return true;
  // Full stops stand inside numbers and abbreviations: only one before white space ends anything.
  return '.!?;'.includes(mark) && (at + 1 === text.length || /\s/.test(text[at + 1]!));
}
