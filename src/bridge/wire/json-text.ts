/**
 * A value as a part of a reply, of which a thread has made JSON already: a large one, encoded in one go, would hold up every
 * window. The page gets the value.
 */
export class JsonText {
  readonly text: string;
  constructor(text: string) {
    this.text = text;
  }
}
