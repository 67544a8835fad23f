/**
 * Fetches an installer and keeps it only when its size and digest are those of the manifest. It passes through in
 * pieces, as fast as the disk takes them.
 */
import { createHash } from 'node:crypto';
import { mkdir, open, rm } from 'node:fs/promises';
import path from 'node:path';
import { networkReason } from './check.ts';
import type { UpdateManifest } from './manifest.ts';

/** For the whole transfer. */
const DOWNLOAD_TIMEOUT_MS = 600_000;

/** Both in bytes. */
export type OnProgress = (received: number, total: number) => void;

/** Empties the folder first. Answers the file's path, or fails with a sentence for the person and leaves no file. */
export async function downloadUpdate(
  manifest: UpdateManifest,
  directory: string,
  onProgress: OnProgress,
): Promise<string> {
  await rm(directory, { recursive: true, force: true });
  await mkdir(directory, { recursive: true });
  const target = path.join(directory, `Kovi-Reader-Setup-${manifest.version}.exe`);
  const response = await fetch(manifest.url, {
    headers: { 'cache-control': 'no-store' },
    signal: AbortSignal.timeout(DOWNLOAD_TIMEOUT_MS),
  }).catch((error: unknown) => {
    throw new Error(networkReason(error));
  });
  if (!response.ok || !response.body) throw new Error(`安装包下载失败：HTTP ${response.status}`);

  const declared = Number(response.headers.get('content-length'));
  const total = declared > 0 ? declared : manifest.size;
  try {
    const { received, sha256 } = await save(response.body, target, (bytes) => onProgress(bytes, total));
    if (received !== manifest.size) {
      throw new Error(`安装包大小不符：收到 ${received}，清单写 ${manifest.size}`);
    }
    if (sha256 !== manifest.sha256) throw new Error('安装包 sha256 与清单不一致，已丢弃');
  } catch (error) {
    await rm(target, { force: true });
    throw error;
  }
  return target;
}

async function save(
  body: AsyncIterable<Uint8Array>,
  target: string,
  onReceived: (bytes: number) => void,
): Promise<{ received: number; sha256: string }> {
  const digest = createHash('sha256');
  let received = 0;
  try {
    const file = await open(target, 'w');
    try {
      for await (const chunk of body) {
        received += chunk.byteLength;
        digest.update(chunk);
        onReceived(received);
        await file.writeFile(chunk);
      }
    } finally {
      await file.close();
    }
  } catch (error) {
    throw new Error(`安装包下载中断：${networkReason(error)}`);
  }
  return { received, sha256: digest.digest('hex') };
}
