/**
 * The seam between the contract and the desktop layer that carries it: what the page's side and the main
 * process's side each ask of a transport. One ordered stream a page: requests start in the order sent, pushes
 * sent before a reply arrive before it, absent and null stay apart, byte buffers survive.
 */

/** Identifies a page for the whole run: the same after a reload, never given again. */
export type PageId = number & { readonly __brand: 'PageId' };

/**
 * Absent while a page keeps up with what it is sent; else it resolves once the page has caught up or is gone. Whoever
 * sends much waits for it: what the page hasn't taken yet stays in the main process's memory.
 */
export type Backlog = Promise<void> | undefined;

/** The values fixed when a page loads. */
export interface PageFacts {
  /** The operating system's id: "win32", "darwin", "linux". */
  readonly platform: string;
  readonly channel: string;
  readonly appVersion: string;
  readonly testMode: boolean;
}

/** The page's side: implemented by the desktop layer, used by the `koviReader` object. */
export interface PageTransport {
  readonly facts: PageFacts;
  request(channel: string, args: readonly unknown[]): Promise<unknown>;
  /** Calls `fn` with each push's payload, in the order sent; returns the end of this one subscription. */
  subscribe(channel: string, fn: (payload: unknown) => void): () => void;
  /** The disk path behind a dropped file, at once; "" when there is none. */
  pathForFile(file: unknown): string;
}

/** The main process's side of every page's stream. */
export interface MainTransport {
  /** Answers every request of every page. A failure (thrown or rejected) reaches the page as a failed request. */
  handleRequests(handler: (page: PageId, channel: string, args: readonly unknown[]) => unknown): void;
  /** Sends one payload to one page; does nothing when the page is gone. */
  push(page: PageId, channel: string, payload: unknown): Backlog;
}
