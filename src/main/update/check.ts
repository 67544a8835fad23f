/** Asks the update server for the newest release. Every failure is an answer. */
import { isNewerVersion, type ManifestResult, parseManifest, type UpdateManifest } from './manifest.ts';
import { isUpdateSourceSet, type UpdateSource } from './source.ts';

const MANIFEST_NAME = 'latest.json';
const MANIFEST_TIMEOUT_MS = 15_000;

export interface UpdateOffer {
  readonly status: 'available';
  readonly version: string;
  readonly notes: string;
  readonly manifest: UpdateManifest;
  readonly currentVersion: string;
}

/**
 * Told apart by status. The version under latest is the running one, not that of the manifest.
 */
export type UpdateCheckResult =
  | UpdateOffer
  | { readonly status: 'latest'; readonly version: string }
  | { readonly status: 'error'; readonly error: string };

export async function checkForUpdate(
  currentVersion: string,
  source: UpdateSource,
): Promise<UpdateCheckResult> {
  const fetched = await fetchManifest(source);
  if (!fetched.ok) return { status: 'error', error: fetched.error };
  const { manifest } = fetched;
  // An equal or older release on the server also ends here: running 1.2.0 with 1.1.0 offered
  // answers latest with 1.2.0.
  if (!isNewerVersion(manifest.version, currentVersion)) return { status: 'latest', version: currentVersion };
  return {
    status: 'available',
    version: manifest.version,
    notes: manifest.notes,
    manifest,
    currentVersion,
  };
}

async function fetchManifest(source: UpdateSource): Promise<ManifestResult> {
  const { base, allowHttp } = source;
  if (!isUpdateSourceSet(source)) return { ok: false, error: '尚未设置更新源' };
  if (!allowHttp && !base.startsWith('https://')) {
    return { ok: false, error: `更新源必须是 https 地址：${base}` };
  }
  // Covers reading and parsing the body as well as the request. The timeout signal rejects too, so
  // a server that stalls ends in the catch after 15 seconds.
  try {
    // The time defeats caches on the way.
    const response = await fetch(`${base}/${MANIFEST_NAME}?t=${Date.now()}`, {
      headers: { accept: 'application/json', 'cache-control': 'no-store' },
      signal: AbortSignal.timeout(MANIFEST_TIMEOUT_MS),
    });
    if (!response.ok) return { ok: false, error: `清单请求失败：HTTP ${response.status}` };
    return parseManifest(await response.text(), allowHttp);
  } catch (error) {
    return { ok: false, error: `清单请求失败：${networkReason(error)}` };
  }
}

/** A failed request names its reason only in its cause, and there sometimes only by its code. */
export function networkReason(error: unknown): string {
  const { message, code, cause } = error as { message?: string; code?: unknown; cause?: unknown };
  // Follows the causes down to the innermost one, then takes its message, else its code, else the
  // value itself. For "fetch failed" caused by an error with an empty message and the code
  // ECONNREFUSED, the answer is ECONNREFUSED. An empty message must fall through to the code,
  // hence || and not ??.
  return cause ? networkReason(cause) : message || String(code ?? error);
}
