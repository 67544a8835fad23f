/**
 * Stands between the folder a person picked and the import: the page gets a token for it and never names a folder.
 * A token serves one import, in the window that asked, within a minute.
 */

import type { PageId } from '../../bridge/transport.ts';

const LIFETIME_MS = 60_000;

interface ImportToken {
  readonly srcRoot: string;
  readonly page: PageId;
  /** Milliseconds since the epoch. */
  readonly expires: number;
}

export type TokenError = 'invalid-token' | 'token-mismatch' | 'token-expired';

export interface ImportTokens {
  issue(page: PageId, srcRoot: string): string;
  /** Answers the folder and spends the token; a token that is refused is spent too. */
  redeem(page: PageId, token: string): { readonly srcRoot: string } | { readonly error: TokenError };
}

export function createImportTokens(now: () => number): ImportTokens {
  const importTokens = new Map<string, ImportToken>();

  function sweepImportTokens(): void {
    for (const [token, { expires }] of importTokens) if (expires < now()) importTokens.delete(token);
  }

  return {
    issue(page, srcRoot) {
      sweepImportTokens();
      const token = `imp-${now().toString(36)}-${Math.random().toString(36).slice(2, 10)}`;
      importTokens.set(token, { srcRoot, page, expires: now() + LIFETIME_MS });
      return token;
    },
    redeem(page, token) {
      const entry = importTokens.get(token);
      if (!entry) return { error: 'invalid-token' };
      importTokens.delete(token);
      sweepImportTokens();
      if (entry.page !== page) return { error: 'token-mismatch' };
      if (entry.expires < now()) return { error: 'token-expired' };
      return { srcRoot: entry.srcRoot };
    },
  };
}
