/** How requests name the rows that a page shows, and how replies and pushes tell those that are in force. */

import type { Rows, RowsName } from '../../core/app/reading.ts';

/** A question about the lines of an open file. */
export interface Asked {
  readonly path: string;
  /** The rows that the page shows: about others it is not answered. */
  readonly shown?: RowsName | undefined;
}

export const ask = <Request extends Asked>(request: Request, shown?: RowsName): [Request & Asked] => [
  shown ? { ...request, shown } : request,
];

/** The rows in force: told after every change of them, and to who has asked about others. */
export interface InForce {
  readonly rows?: Rows;
}

export interface OfFile {
  readonly path: string;
}

/** Sent to each window that looks at the file, with the rows in force there. */
export interface OfView extends OfFile {
  readonly rows: Rows;
}
