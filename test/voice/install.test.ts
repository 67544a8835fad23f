/** Voices come from a server of the test's own, as an archive that the system's program unpacks. */
import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import type { InstallEvent } from '../../src/bridge/families/voices.ts';
import type { VoicePackage } from '../../src/core/voice/catalog.ts';
import { installVoice } from '../../src/main/voice/install.ts';
import { createInstallTracker } from '../../src/main/voice/install-state.ts';
import { whyNotUnpacked } from '../../src/main/voice/voice-downloader.ts';
import { installedSnapshot, removeVoice, setDefault } from '../../src/main/voice/voice-store.ts';
import { ROOT } from '../launch.ts';
import { makeTinyVoice, TINY_PACKAGE } from './tiny-voice.ts';

let folder: string;
let voicesDir: string;
let archive: Buffer;
let pkg: VoicePackage;
/**
 * Set by each test. The server looks it up at every request, so a test can also replace it on the
 * way.
 */
let answer: (request: IncomingMessage, response: ServerResponse) => void;
let requests: string[];
/**
 * Each request is noted with its range, as in `HEAD all` or `GET bytes=3-`, before it is answered.
 * The tests read from this list what was asked, and in which order.
 */
const server = createServer((request, response) => {
  requests.push(`${request.method} ${request.headers.range ?? 'all'}`);
  answer(request, response);
});

beforeAll(async () => {
  folder = mkdtempSync(path.join(tmpdir(), 'kovi-install-'));
  makeTinyVoice(path.join(folder, 'tiny'));
  const file = path.join(folder, 'tiny.tar.bz2');
  execFileSync('tar', ['-cjf', file, '-C', folder, 'tiny']);
  archive = readFileSync(file);
  // Size and digest are taken from the archive just packed, so the installer accepts it unless a
  // test passes an entry with other values.
  pkg = { ...TINY_PACKAGE, sizeBytes: archive.length, sha256: digestOf(archive) };
  // Port 0 lets the system choose a free one; `install` reads it back from the server's address.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
});
beforeEach(() => {
  // Only the path is set, the folder isn't made. A test that wants a file in it beforehand must
  // create it.
  voicesDir = path.join(folder, 'voices');
  requests = [];
});
afterEach(() => rmSync(voicesDir, { recursive: true, force: true }));
afterAll(() => {
  server.close();
  rmSync(folder, { recursive: true });
});

const digestOf = (content: Buffer) => createHash('sha256').update(content).digest('hex');

async function install(entry: VoicePackage = pkg) {
  const events: InstallEvent[] = [];
  const tracker = createInstallTracker((event) => events.push(event), Date.now);
  const { port } = server.address() as AddressInfo;
  const reply = await installVoice(
    {
      voicesDir,
      catalog: [entry],
      tracker,
      unpacker: path.join(ROOT, 'dist/unpack.worker.js'),
      // The address in the entry is ignored and the test's server asked instead, but the
      // installer's own options go along, so method and range arrive as it sent them.
      fetch: (_url, options) => fetch(`http://127.0.0.1:${port}`, options),
    },
    entry.id,
  );
  // An event without an active install counts under its own name, which is how `installed` gets to
  // the end of the list.
  const phases = events.map(({ event, active }) => active?.phase ?? event);
  // Repeated progress reports shrink to one: downloading, downloading, verifying becomes
  // downloading, verifying.
  return { reply, phases: phases.filter((phase, index) => phase !== phases[index - 1]) };
}

/** All from the byte asked for. */
function give({ headers }: IncomingMessage, response: ServerResponse): void {
  // `bytes=3-` gives 3 and the status 206. Without a range the start is 0 and the whole archive
  // goes out with 200.
  const start = Number(/\d+/.exec(headers.range ?? '')?.[0] ?? 0);
  response.writeHead(start > 0 ? 206 : 200, { 'content-length': archive.length - start });
  response.end(archive.subarray(start));
}

/**
 * The size of the largest single entry, at any depth, not the sum of all. The 0 stands for an
 * empty folder; a missing folder throws.
 */
function bytesOnDisk(): number {
  const names = readdirSync(voicesDir, { recursive: true }) as string[];
  return Math.max(0, ...names.map((name) => statSync(path.join(voicesDir, name)).size));
}

it('goes on where a broken transfer stopped', async () => {
  const broken = Math.floor(archive.length * 0.6);
  answer = (request, response) => {
    // What is refused is short, and says nothing of the archive.
    if (request.method === 'HEAD') response.writeHead(403, { 'content-length': 9 }).end();
    else if (request.headers.range) give(request, response);
    else {
      // The full length is announced though only 60 percent follows, so the client can tell that
      // the transfer broke off.
      response.writeHead(200, { 'content-length': archive.length });
      response.write(archive.subarray(0, broken));
      // The connection is cut only when all the bytes sent have reached the disk. Cut earlier,
      // some could be lost on the way, and the offset of the next request would no longer be
      // known.
      const breaking = setInterval(() => {
        if (bytesOnDisk() < broken) return;
        clearInterval(breaking);
        response.destroy();
      }, 10);
    }
  };
  const { reply, phases } = await install();
  expect(reply).toMatchObject({ ok: true, snapshot: { installed: [{ id: 'tiny', sha256: pkg.sha256 }] } });
  // The second download asks for just the missing bytes. A HEAD request comes before each try, and
  // its refusal stops neither.
  expect(requests).toEqual(['HEAD all', 'GET all', 'HEAD all', `GET bytes=${broken}-`]);
  expect(phases).toEqual(['downloading', 'verifying', 'extracting', 'installed']);
  expect(readdirSync(voicesDir)).toEqual(['tiny']);
  expect(readdirSync(path.join(voicesDir, 'tiny'))).toContain('model.onnx');

  requests = [];
  // The voice is in place now, so a second install is answered from the disk.
  expect((await install()).reply).toMatchObject({ ok: true, alreadyInstalled: true });
  expect(requests).toEqual([]);
});

it('installs nothing that the catalogue does not name', async () => {
  answer = give;
  // The size is right and only the digest is wrong, so the whole archive is downloaded before it
  // is turned down.
  const { reply } = await install({ ...pkg, sha256: digestOf(Buffer.from('another')) });
  expect(reply).toMatchObject({ ok: false, code: 'VOICE_HASH_MISMATCH' });
  // The same wrong bytes twice: no third download.
  expect(reply).toHaveProperty('error', expect.stringContaining('两次独立下载结果完全一致'));
  expect(requests.filter((request) => request.startsWith('GET'))).toHaveLength(2);
  expect(readdirSync(voicesDir)).toEqual([]);
});

it('cuts off a server that sends more than the archive', async () => {
  let most = 0;
  answer = (request, response) => {
    if (request.method === 'HEAD') return void response.end();
    // There is no content length, and a whole archive is written every 5 ms, so the response never
    // ends by itself. The client has to close it.
    const sending = setInterval(() => {
      response.write(Buffer.alloc(archive.length));
      most = Math.max(most, bytesOnDisk());
    }, 5);
    // Without this the timer would go on writing after the client has hung up.
    response.on('close', () => clearInterval(sending));
  };
  const { reply } = await install();
  expect(reply).toMatchObject({ ok: false, code: 'VOICE_HASH_MISMATCH' });
  expect(reply).toHaveProperty('error', expect.stringContaining(`记录 ${archive.length} 字节`));
  // The limit must hold during the transfer, not just at its end, hence the highest size seen
  // after any write.
  expect(most).toBeLessThanOrEqual(archive.length);
  expect(readdirSync(voicesDir)).toEqual([]);
});

it('unpacks what an earlier install has left, without a request', async () => {
  mkdirSync(voicesDir);
  // An unfinished download is kept under the voice's id with `.part`. This one is already
  // complete, so nothing is left to ask for.
  writeFileSync(path.join(voicesDir, 'tiny.part'), archive);
  const { reply, phases } = await install();
  expect([reply.ok, requests]).toEqual([true, []]);
  expect(phases).toEqual(['downloading', 'verifying', 'extracting', 'installed']);
});

it('leaves nothing of an archive that can\u2019t be unpacked, and says why', async () => {
  const damaged = archive.subarray(0, archive.length - 2000);
  mkdirSync(voicesDir);
  writeFileSync(path.join(voicesDir, 'tiny.part'), damaged);
  // The entry describes the damaged file itself, so size and digest agree and the failure can come
  // only from unpacking.
  const { reply } = await install({ ...pkg, sizeBytes: damaged.length, sha256: digestOf(damaged) });
  expect(reply).toEqual({ ok: false, code: 'VOICE_EXTRACT_FAILED', error: '解压失败：压缩包已损坏' });
  // The downloaded file stays, but no half-unpacked folder.
  expect(readdirSync(voicesDir)).toEqual(['tiny.part']);
});

it('begins again when the server refuses the rest', async () => {
  mkdirSync(voicesDir);
  // Three bytes, so the first download asks for `bytes=3-`. After the 416 they have to be thrown
  // away and the next one starts from zero, without a range.
  writeFileSync(path.join(voicesDir, 'tiny.part'), 'old');
  answer = (request, response) => {
    if (request.headers.range) response.writeHead(416).end();
    else if (request.method === 'HEAD') response.destroy();
    else give(request, response);
  };
  expect((await install()).reply.ok).toBe(true);
  expect(requests).toEqual(['HEAD all', 'GET bytes=3-', 'HEAD all', 'GET all']);
});

it('tells why a voice did not come, and keeps what did', async () => {
  answer = (_request, response) => void response.writeHead(500).end();
  mkdirSync(voicesDir);
  writeFileSync(path.join(voicesDir, 'tiny.part'), 'some');
  expect((await install()).reply).toEqual({ ok: false, code: null, error: '下载失败：HTTP 500' });
  // A server's error says nothing against the bytes already there, so they are kept for a later
  // try.
  expect(existsSync(path.join(voicesDir, 'tiny.part'))).toBe(true);
  // `install` never goes to this address, so only the check of the entry itself can object to it.
  expect((await install({ ...pkg, url: 'http://voices.invalid' })).reply).toMatchObject({
    code: 'VOICE_INVALID_ENTRY',
  });
});

it('gives up a transfer that brings nothing any more, after three tries', async () => {
  // Only these two are faked; intervals, the clock and the network run in real time, without which
  // no request would arrive.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  // Registered at once, so that the real timers come back even if an expectation fails.
  onTestFinished(() => void vi.useRealTimers());
  answer = (request, response) => {
    response.writeHead(200, { 'content-length': archive.length });
    // Nine bytes arrive and then nothing. As soon as they are written, the faked clock jumps 20
    // seconds, so the wait for more data runs out without the test having to sit through it.
    if (request.method === 'HEAD') response.end();
    else response.write(archive.subarray(0, 9), () => void vi.advanceTimersByTimeAsync(20_000));
  };
  const { reply } = await install();
  expect(reply).toMatchObject({ ok: false, error: expect.stringContaining('网络连接中断') });
  expect(requests.filter((request) => request.startsWith('GET'))).toHaveLength(3);
});

// The same message from the program means a full disk with 4096 bytes of room, but is passed on by
// its first line with 1e9. The code `ENOSPC` means a full disk whatever room is reported.
it.each<[Parameters<typeof whyNotUnpacked>[0], number, string]>([
  [
    new Error(`tar: a: Cannot write\n${'tar: b: Cannot write\n'.repeat(400)}`),
    4096,
    '磁盘空间不足，请腾出空间后再试',
  ],
  [new Error('tar: a: Cannot write\ntar: b: Cannot write'), 1e9, 'tar: a: Cannot write'],
  [Object.assign(new Error(), { syscall: 'write', code: 'ENOSPC' }), 1e9, '磁盘空间不足，请腾出空间后再试'],
])('tells in a sentence why an archive was not unpacked', (error, room, reason) => {
  expect(whyNotUnpacked(error, room)).toBe(reason);
});

it('keeps the default voice while it is there', async () => {
  answer = give;
  await install();
  // An empty folder is no voice: the snapshot lists it as corrupt, and it can't become the
  // default.
  mkdirSync(path.join(voicesDir, 'half'));
  await setDefault(voicesDir, 'tiny');
  expect(await installedSnapshot(voicesDir)).toMatchObject({ defaultId: 'tiny', corrupt: ['half'] });
  await expect(setDefault(voicesDir, 'half')).rejects.toThrow('该语音未安装');
  // Names that lead out of the folder, or that Windows reserves for devices even with an
  // extension, must be refused before anything is deleted.
  await expect(removeVoice(voicesDir, '..')).rejects.toThrow('非法语音 id');
  await expect(removeVoice(voicesDir, 'con.txt')).rejects.toThrow('保留设备名');
  await removeVoice(voicesDir, 'tiny');
  expect(await installedSnapshot(voicesDir)).toMatchObject({ defaultId: null, installed: [] });
  // The default has to be cleared in the file, too, not only in the snapshot made from it.
  const library = readFileSync(path.join(voicesDir, 'library.json'), 'utf8');
  expect(JSON.parse(library)).toEqual({ defaultId: null });
});
