/** What the update server says of the newest release, accepted only when every field is in order. */
import { isRecord, parseJson } from '../../core/project/stored-json.ts';

export interface UpdateManifest {
  /** Three numbers. */
  readonly version: string;
  readonly notes: string;
  /** The address of the installer. */
  readonly url: string;
  /** 64 hexadecimal digits, lower case. */
  readonly sha256: string;
  /** In bytes. */
  readonly size: number;
}

export type ManifestResult =
  { readonly ok: true; readonly manifest: UpdateManifest } | { readonly ok: false; readonly error: string };

const VERSION_RE = /^\d+\.\d+\.\d+$/;
const SHA256_RE = /^[0-9a-f]{64}$/;
const LARGEST_INSTALLER = 2 ** 31;

/** Takes JSON text or an already parsed value. */
export function parseManifest(input: unknown, allowHttp = false): ManifestResult {
  const parsed = typeof input === 'string' ? parseJson(input) : { ok: true as const, value: input };
  if (!parsed.ok) return refuse('清单不是合法 JSON');
  if (typeof parsed.value !== 'object' || parsed.value === null) return refuse('清单不是对象');
  const raw = isRecord(parsed.value) ? parsed.value : {};

  const version = String(raw.version ?? '');
  if (!VERSION_RE.test(version)) return refuse(`版本号不合法：${version || '(空)'}`);
  const sha256 = String(raw.sha256 ?? '').toLowerCase();
  if (!SHA256_RE.test(sha256)) return refuse('sha256 缺失或格式不对');
  const size = Number(raw.size);
  if (!Number.isInteger(size) || size <= 0 || size > LARGEST_INSTALLER) {
    return refuse('size 缺失或不是合理字节数');
  }
  const url = typeof raw.url === 'string' && URL.canParse(raw.url) ? new URL(raw.url) : null;
  if (!url) return refuse('下载地址不是合法 URL');
  if (!allowHttp && url.protocol !== 'https:') return refuse('下载地址必须是 https');
  if (!/\.exe$/i.test(url.pathname)) return refuse('下载地址必须指向 .exe 安装包');

  const manifest = {
    version,
    notes: textOf(raw.notes),
    url: url.href,
    sha256,
    size,
  };
  return { ok: true, manifest };
}

const refuse = (error: string): ManifestResult => ({ ok: false, error });
const textOf = (value: unknown) => (typeof value === 'string' ? value : '');

/** False when either can't be read: better an update missed than one installed that can't be compared. */
export function isNewerVersion(a: string, b: string): boolean {
  if (!VERSION_RE.test(a) || !VERSION_RE.test(b)) return false;
  const [left, right] = [a, b].map((version) => version.split('.').map(Number));
  const difference = left!.map((part, index) => part - right![index]!).find((part) => part !== 0);
  return difference !== undefined && difference > 0;
}
