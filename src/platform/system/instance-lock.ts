/**
 * One running application for each user-data folder. The first launch holds the lock; every later one hands over its
 * command line and working folder to it and ends. A lock left by a process that died is taken over, and of launches
 * in the same moment exactly one wins.
 */
import { chmodSync, existsSync, mkdirSync, rmdirSync, rmSync, statSync } from 'node:fs';
import { connect, createServer, type Server, type Socket } from 'node:net';
import { setTimeout as sleep } from 'node:timers/promises';
import { lockAddress } from './lock-address.ts';

/** What a launch was asked for: paths in `argv` count from `cwd`. */
export interface Launch {
  /** The executable first. */
  readonly argv: readonly string[];
  readonly cwd: string;
}

export interface InstanceLock {
  /** Before the end: a launch that comes now waits until this process is gone, and becomes the running application. */
  refuseLaunches(): void;
}

/** A running application that is silent for so long hangs, and no other can share its folder. */
const ANSWER_MS = 10_000;
/** Between two looks at an application that is ending. */
const PAUSE_MS = 20;
/** Taking over lasts a few milliseconds: a guard this old was left by a process that died in them. */
const GUARD_STALE_MS = 5_000;
const RECEIVED = 'received';
/** What a connection fails with when nobody holds the lock, or the holder ends in that moment. */
const GONE: ReadonlySet<string | undefined> = new Set(['ENOENT', 'ECONNREFUSED', 'ECONNRESET']);

/**
 * Answers the lock, or null when another process holds it and has received this launch. `onSecondLaunch` is called
 * for each later launch, from now on until they are refused.
 */
export async function takeInstanceLock(
  userDataDir: string,
  launch: Launch,
  onSecondLaunch: (launch: Launch) => void,
): Promise<InstanceLock | null> {
  const address = await lockAddress(userDataDir);
  let isRefusing = false;
  const receive = (next: Launch) => {
    if (!isRefusing) onSecondLaunch(next);
    return !isRefusing;
  };
  const refuseLaunches = () => {
    isRefusing = true;
  };
  for (const deadline = Date.now() + ANSWER_MS; Date.now() < deadline; await sleep(PAUSE_MS)) {
    if (await handOver(address, launch)) return null;
    if (await listenAlone(address, receive)) return { refuseLaunches };
  }
  throw new Error('程序已经在运行，但没有回应。请先结束它，再重新启动');
}

/** False when nobody holds the lock, and when the holder refuses, ends or hangs. */
async function handOver(address: string, launch: Launch): Promise<boolean> {
  const socket = await reach(address);
  if (!socket) return false;
  socket.write(`${JSON.stringify(launch)}\n`);
  const answer = await lineFrom(socket);
  socket.destroy();
  return answer === RECEIVED;
}

/** A connection to the holder of the lock, or null when there is none. */
async function reach(address: string): Promise<Socket | null> {
  // Saves the attempt where the socket's file is missing. A named pipe of Windows has none.
  if (process.platform !== 'win32' && !existsSync(address)) return null;
  return new Promise((resolve, reject) => {
    const socket = connect({ path: address });
    socket.once('connect', () => resolve(socket));
    socket.once('error', (error: NodeJS.ErrnoException) => {
      if (GONE.has(error.code)) resolve(null);
      else reject(error);
    });
  });
}

/** The first line the other side sends, or null when it ends or falls silent before. */
function lineFrom(socket: Socket): Promise<string | null> {
  return new Promise((resolve) => {
    let text = '';
    socket.setEncoding('utf8');
    socket.on('data', (chunk) => {
      text += chunk;
      if (text.endsWith('\n')) resolve(text.slice(0, -1));
    });
    socket.on('error', () => resolve(null));
    socket.on('close', () => resolve(null));
    socket.setTimeout(ANSWER_MS, () => socket.destroy());
  });
}

/** Whether the launch was accepted. */
type Receive = (launch: Launch) => boolean;

/** Null when another launch was faster. */
async function listenAlone(address: string, receive: Receive): Promise<Server | null> {
  // A named pipe vanishes with its process, and the system gives it to one process alone.
  if (process.platform === 'win32') return listen(address, receive);
  // The file of a socket stays behind; between finding it dead and replacing it, another launch could do the same.
  return guarded(`${address}.guard`, async () => {
    const holder = await reach(address);
    holder?.destroy();
    if (holder) return null;
    rmSync(address, { force: true });
    const server = await listen(address, receive);
    chmodSync(address, 0o600);
    return server;
  });
}

function listen(address: string, receive: Receive): Promise<Server | null> {
  const server = createServer(async (socket) => {
    const line = await lineFrom(socket);
    if (line && receive(JSON.parse(line) as Launch)) socket.end(`${RECEIVED}\n`);
    else socket.destroy();
  });
  return new Promise((resolve, reject) => {
    // Node.js ends only once no disk keeps it waiting: with a share that hangs, nobody could start the application again.
    server.once('listening', () => process.once('exit', () => server.close()));
    server.once('error', (error: NodeJS.ErrnoException) => {
      if (error.code === 'EADDRINUSE') resolve(null);
      else reject(error);
    });
    // The lock alone keeps no process alive.
    server.listen(address, () => resolve(server)).unref();
  });
}

/** Runs `work` in one process at a time: of several that make the same folder one succeeds. */
async function guarded<T>(guard: string, work: () => Promise<T>): Promise<T> {
  while (!makeFolder(guard)) {
    const made = statSync(guard, { throwIfNoEntry: false })?.mtimeMs;
    if (made !== undefined && Date.now() - made > GUARD_STALE_MS) remove(guard);
    else await sleep(5);
  }
  try {
    return await work();
  } finally {
    remove(guard);
  }
}

function remove(folder: string): void {
  try {
    rmdirSync(folder);
  } catch (error) {
    // Another process has removed it as a stale one.
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
  }
}

function makeFolder(folder: string): boolean {
  try {
    mkdirSync(folder);
    return true;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EEXIST') return false;
    throw error;
  }
}
