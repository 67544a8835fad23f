/**
 * Fetches a voice's archive, of which only the very one that the catalogue names is unpacked. A broken transfer goes on
 * where it stopped, also in a later install: what has come so far stays beside the voices.
 */

import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { mkdir, open, rm, stat } from 'node:fs/promises';
import { setTimeout as sleep } from 'node:timers/promises';
import type { InstallPhase } from '../../bridge/families/voices.ts';
import { mayFail } from '../../core/app/faults.ts';
import { sentenceOf } from '../../core/app/system-errors.ts';
import type { VoicePackage } from '../../core/voice/catalog.ts';
import { freeBytesOf } from '../free-bytes.ts';
import { extractTarBz2 } from './unpack.ts';
import { voiceDirOf } from './voice-store.ts';

export type Fetch = (
  url: string,
  options: {
    readonly method?: 'HEAD';
    readonly headers?: Readonly<Record<string, string>>;
    readonly signal: AbortSignal;
  },
) => Promise<Response>;

export interface DownloadOptions {
  readonly pkg: VoicePackage;
  readonly voicesDir: string;
  readonly fetch: Fetch;
  readonly unpacker: string;
  /** Both in bytes. */
  readonly onProgress: (received: number, total: number) => void;
  readonly onPhase: (phase: InstallPhase) => void;
}

export class InstallError extends Error {
  constructor(
    readonly code: string | null,
    message: string,
  ) {
    super(message);
  }
}

class HashMismatch extends InstallError {
  constructor(
    message: string,
    /** The digest, or what else tells one wrong archive from another. */
    readonly actual: string,
  ) {
    super('VOICE_HASH_MISMATCH', message);
  }
}

const NO_NETWORK = '网络连接中断，请检查网络后再点「下载」，会接着已下载的部分继续';
const MAX_ATTEMPTS = 3;
const PROGRESS_INTERVAL_MS = 200;
/** A transfer that brings nothing for so long has broken off. */
const STALLED_MS = 20_000;
/** What the server says beforehand is a help and no need. */
const ASK_AHEAD_MS = 5000;
/** A system program may complain about every file of an archive. */
const LONGEST_REASON = 200;
const ROOM_LEFT_ON_FULL_DISK = 1_048_576;

export const partPath = (voicesDir: string, id: string): string => `${voiceDirOf(voicesDir, id)}.part`;

const retryDelay = (attempt: number): number => Math.min(2000, 300 * 2 ** (attempt - 1));

/** Leaves the voice's folder with all its files, or fails with a sentence for the person and leaves none. */
export async function downloadVoice(options: DownloadOptions): Promise<void> {
  const { pkg, voicesDir, unpacker, onPhase } = options;
  const folder = voiceDirOf(voicesDir, pkg.id);
  const part = partPath(voicesDir, pkg.id);
  await mkdir(voicesDir, { recursive: true });
  // Files of an earlier try must not mix with the new ones.
  await rm(folder, { recursive: true, force: true });
  await fetchArchive(options, part);

  onPhase('extracting');
  try {
    await extractTarBz2(unpacker, part, voicesDir).catch(async (error) => {
      const reason = whyNotUnpacked(error, await roomIn(voicesDir));
      throw new InstallError('VOICE_EXTRACT_FAILED', `解压失败：${reason}`);
    });
    const found = await stat(folder).catch(mayFail);
    if (!found?.isDirectory()) throw new InstallError(null, `解压后缺少语音目录 ${pkg.id}：解压结果不是目录`);
  } catch (error) {
    await rm(folder, { recursive: true, force: true });
    throw error;
  }
  await rm(part, { force: true });
}

async function fetchArchive(options: DownloadOptions, part: string): Promise<void> {
  let lastWrongDigest: string | null = null;
  for (let attempt = 1; ; attempt++) {
    try {
      if (await isWholeAlready(options, part)) return;
      options.onPhase('downloading');
      await transfer(options, part);
      options.onPhase('verifying');
      return await verify(options.pkg, part);
    } catch (error) {
      if (error instanceof InstallError && error.code !== null) await rm(part, { force: true });
      if (error instanceof HashMismatch) {
        if (error.actual === lastWrongDigest) throw new InstallError(error.code, error.message + SAME_AGAIN);
        lastWrongDigest = error.actual;
      }
      if (attempt === MAX_ATTEMPTS) throw error;
      await sleep(retryDelay(attempt));
    }
  }
}

const SAME_AGAIN = '（两次独立下载结果完全一致，可判定为目录记录与上游资源不一致，不是传输损坏）';

/** An earlier install may have got everything and failed afterwards. */
async function isWholeAlready(options: DownloadOptions, part: string): Promise<boolean> {
  const { pkg, onPhase, onProgress } = options;
  const size = await sizeOf(part);
  if (size < pkg.sizeBytes) return false;
  if (size === pkg.sizeBytes) {
    onPhase('verifying');
    if ((await hashFile(part)) === pkg.sha256) {
      onProgress(size, size);
      return true;
    }
  }
  await rm(part, { force: true });
  return false;
}

/** Why a voice can't be unpacked, in the person's words. `room`: what is left on the disk, in bytes. */
export function whyNotUnpacked(error: NodeJS.ErrnoException & { stderr?: string }, room: number): string {
  if (room < ROOM_LEFT_ON_FULL_DISK) return sentenceOf({ syscall: 'write', code: 'ENOSPC' });
  if (error.syscall) return sentenceOf(error);
  const [firstLine = ''] = (error.stderr || error.message).trim().split('\n', 1);
  return firstLine.slice(0, LONGEST_REASON);
}

const roomIn = async (folder: string): Promise<number> =>
  (await freeBytesOf(folder)) ?? Number.POSITIVE_INFINITY;

async function transfer(options: DownloadOptions, part: string): Promise<void> {
  const stalled = new AbortController();
  const timer = setTimeout(() => stalled.abort(), STALLED_MS);
  try {
    await bring(options, part, { signal: stalled.signal, cameSome: () => timer.refresh() });
  } finally {
    clearTimeout(timer);
  }
}

interface Watch {
  readonly signal: AbortSignal;
  readonly cameSome: () => void;
}

async function bring(
  { pkg, fetch, onProgress }: DownloadOptions,
  part: string,
  { signal, cameSome }: Watch,
): Promise<void> {
  const { total, acceptsRanges } = await askAhead(pkg, fetch);
  const before = await sizeOf(part);
  const start = acceptsRanges && before <= total ? before : 0;
  const headers = start > 0 ? { headers: { range: `bytes=${start}-` } } : {};
  const response = await fetch(pkg.url, { ...headers, signal }).catch(() => {
    throw new InstallError(null, NO_NETWORK);
  });
  if (response.status === 416) {
    throw new InstallError('VOICE_HTTP_416', '下载失败：断点已失效（HTTP 416），已重新开始');
  }
  if (!response.ok || !response.body) throw new InstallError(null, `下载失败：HTTP ${response.status}`);
  // A server that knows no ranges sends everything again.
  const resumed = response.status === 206 && start > 0;
  let received = resumed ? start : 0;
  const declared = Number(response.headers.get('content-length'));
  const whole = declared > 0 ? declared + received : total;

  let reported = Number.NEGATIVE_INFINITY;
  const file = await open(part, resumed ? 'a' : 'w');
  try {
    for await (const chunk of response.body) {
      cameSome();
      received += chunk.byteLength;
      // Whatever else the server sends, it isn't the archive, and would fill the disk.
      if (received > pkg.sizeBytes) throw mismatchOf(pkg, Math.max(received, whole), 'longer');
      await file.writeFile(chunk);
      if (performance.now() - reported < PROGRESS_INTERVAL_MS) continue;
      reported = performance.now();
      onProgress(received, whole);
    }
  } catch (error) {
    if (error instanceof InstallError) throw error;
    const isOfDisk = (error as NodeJS.ErrnoException).syscall === 'write';
    throw new InstallError(null, isOfDisk ? sentenceOf(error) : NO_NETWORK);
  } finally {
    await file.close();
  }
  onProgress(received, received);
}

/** Only a server that would give the file knows how long it is. What one that refuses says is the length of the refusal. */
async function askAhead(
  { url, sizeBytes }: VoicePackage,
  fetch: Fetch,
): Promise<{ total: number; acceptsRanges: boolean }> {
  const head = await fetch(url, { method: 'HEAD', signal: AbortSignal.timeout(ASK_AHEAD_MS) }).catch(
    () => null,
  );
  if (!head?.ok) return { total: sizeBytes, acceptsRanges: true };
  return {
    total: Number(head.headers.get('content-length')) || sizeBytes,
    acceptsRanges: head.headers.get('accept-ranges')?.toLowerCase() === 'bytes',
  };
}

async function verify(pkg: VoicePackage, part: string): Promise<void> {
  const actual = await hashFile(part);
  if (actual !== pkg.sha256) throw mismatchOf(pkg, await sizeOf(part), actual);
}

function mismatchOf({ sizeBytes }: VoicePackage, size: number, actual: string): HashMismatch {
  const reason =
    size === sizeBytes
      ? `大小 ${size} 字节与记录一致但内容不同，可能上游重新上传了该资源，或下载被篡改`
      : `实际 ${size} 字节 / 记录 ${sizeBytes} 字节，可能上游重新上传了该资源（内置目录记录过期），或下载被截断`;
  return new HashMismatch(`语音包校验失败（sha256 不符）：${reason}`, actual);
}

async function hashFile(file: string): Promise<string> {
  const digest = createHash('sha256');
  for await (const chunk of createReadStream(file)) digest.update(chunk);
  return digest.digest('hex');
}

const sizeOf = (file: string): Promise<number> =>
  stat(file).then(
    ({ size }) => size,
    () => 0,
  );
