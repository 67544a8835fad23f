/** What the replies of several families have in common. */

/** A failure told as a reply: a Chinese sentence, or the system's own message. */
export interface Failure {
  readonly error: string;
}

export interface Done {
  readonly ok: true;
}

/** Every written file reports its size and how many characters its encoding could not hold. */
export interface WriteFigures {
  readonly bytes: number;
  readonly ms: number;
  readonly lost: number;
}

export type SaveAsReply<Figures> =
  | (Figures & { readonly path: string; readonly canceled: false; readonly error?: undefined })
  | { readonly canceled: true; readonly error?: undefined }
  | (Failure & { readonly canceled?: undefined });

export interface NewFileOptions {
  readonly defaultName?: string;
}
