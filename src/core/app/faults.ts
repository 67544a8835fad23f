/**
 * Errors as people hear of them. A refusal is a sentence and is shown as it stands. A fault of the program is told with its
 * stack where developers and tests look, and the person hears only that there was one.
 */

const FAULT = '程序出了错，请再试一次';

/** Requests that didn't get through fail with the language's own `TypeError`. */
const FAILED_REQUEST = /^(?:Failed to fetch|fetch failed|network error|terminated)/;

/** Whether the code is wrong, not the file, the disk or the person. What the system refuses carries a code. */
export function isFault(error: unknown): error is Error {
  return (
    error instanceof Error &&
    /^(?:Type|Range|Reference)Error$/.test(error.name) &&
    !('code' in error) &&
    !FAILED_REQUEST.test(error.message)
  );
}

/** The sentence for the person. */
export function messageOf(error: unknown): string {
  if (!isFault(error)) return error instanceof Error ? error.message : String(error);
  tellFault(error);
  return FAULT;
}

/** Stands behind `catch` where something may fail and nothing follows from it. Faults of the program are told all the same. */
export function mayFail(error: unknown): null {
  if (isFault(error)) tellFault(error);
  return null;
}

/** A page has `reportError`, by which the main process hears of it and prints it. */
function tellFault(error: Error): void {
  const { console, reportError = console.error } = globalThis as unknown as {
    readonly console: { error(error: Error): void };
    readonly reportError?: (error: Error) => void;
  };
  reportError(error);
}
