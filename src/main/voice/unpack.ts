/** Unpacks archives with the system's own program: never with one of that name from a folder that a person has opened. */

import { execFile } from 'node:child_process';
import path from 'node:path';
import { promisify } from 'node:util';

const run = promisify(execFile);

const tarProgram = (): string =>
  process.platform === 'win32' && process.env.SystemRoot
    ? path.join(process.env.SystemRoot, 'System32', 'tar.exe')
    : 'tar';

/** An archive without files. */
const EMPTY_ARCHIVE = Buffer.from(
  'QlpoOTFBWSZTWVl7uOQAABRQAMAABAAACCAAMMwFKaYTYieLuSKcKEgsvdxyAA==',
  'base64',
);

/** Why archives can't be unpacked on this machine; null where they can. */
export async function whyNoUnpacking(): Promise<string | null> {
  const listing = run(tarProgram(), ['-tjf', '-']);
  listing.child.stdin?.on('error', () => {}).end(EMPTY_ARCHIVE);
  return listing.then(
    () => null,
    ({ code }) =>
      code === 'ENOENT'
        ? '系统缺少 tar，无法解压语音包（Windows 10 1803+ 应自带）'
        : '系统缺少 bzip2，无法解压语音包，请先安装它',
  );
}

/** Into a folder that exists. */
export async function extractTarBz2(archive: string, folder: string): Promise<void> {
  await run(tarProgram(), ['-xf', archive, '-C', folder], { cwd: folder });
}
