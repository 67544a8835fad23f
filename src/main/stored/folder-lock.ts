/**
 * Keeps the writers of one folder apart, also those of other processes. Every writer puts up a sign, a folder of his
 * own inside `.lock`; whoever then finds no other sign there holds the lock. What he writes stands in his sign until it
 * is finished, so what a killed process left behind goes with its sign, and a writer that was taken for dead can't put
 * anything in place any more. The steps are taken at once: each is over before another thread would have begun it.
 */

import { lstatSync, mkdirSync, readdirSync, rmdirSync, rmSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { hostname } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { fnv1a } from '../../core/project/digest.ts';
import { turns } from './slices.ts';

export const LOCK_DIR = '.lock';

/** A sign that stands for so long was left by a machine that went down, or by a process whose number another one has. */
const LONGEST_HOLD_MS = 3000;
const LONGEST_PAUSE_MS = 6;

const SIGN = /^([\da-f]{8})-(\d+)-[\da-f]{32}$/;
const host = fnv1a(hostname());
/** The signs of this process: another one before it may have had the same number. */
const ownSigns = new Set<string>();

/** Runs the work while no other writer is in the folder, which must exist. `room`: an empty folder for what is unfinished. */
export async function withFolderLock<T>(folder: string, work: (room: string) => Promise<T>): Promise<T> {
  const lock = join(folder, LOCK_DIR);
  const sign = `${host}-${process.pid}-${crypto.randomUUID().replaceAll('-', '')}`;
  const room = join(lock, sign);
  ownSigns.add(sign);
  try {
    // Signs are removed with all that is in them: never behind a link that came with the folder.
    const status = lstatSync(lock, { throwIfNoEntry: false });
    if (status && !status.isDirectory()) throw new Error(`${lock} 不是普通文件夹`);
    await takeLock(lock, sign);
    return await work(room);
  } finally {
    takeDown(lock, sign);
    ownSigns.delete(sign);
  }
}

async function takeLock(lock: string, sign: string): Promise<void> {
  /** When each sign was seen first. */
  const seen = new Map<string, number>();
  for (;;) {
    putUp(join(lock, sign));
    const others = readdirSync(lock).filter((name) => name !== sign && SIGN.test(name));
    const now = performance.now();
    for (const other of others) if (!seen.has(other)) seen.set(other, now);
    const left = others.filter((other) => isDead(other) || now - seen.get(other)! > LONGEST_HOLD_MS);
    await clearAway(left.map((other) => join(lock, other)));
    if (left.length === others.length) {
      if (others.length === 0) return;
      continue;
    }
    // Two that see each other both step back.
    takeDown(lock, sign);
    await sleep(Math.random() * LONGEST_PAUSE_MS);
  }
}

/** A folder from a stranger may have thousands. */
async function clearAway(rooms: readonly string[]): Promise<void> {
  const giveWay = turns();
  for (const room of rooms) {
    try {
      rmdirSync(room);
    } catch {
      // Something unfinished stands in it, or another one has cleared it away.
      await rm(room, { recursive: true, force: true });
    }
    await giveWay();
  }
}

/** Whoever leaves may remove the folder around the signs at any moment. */
function putUp(room: string): void {
  for (let tries = 0; ; tries++) {
    try {
      mkdirSync(room, { recursive: true });
      return;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT' || tries === 10) throw error;
    }
  }
}

function takeDown(lock: string, sign: string): void {
  try {
    // A failed write has left its file there.
    rmSync(join(lock, sign), { recursive: true, force: true });
    rmdirSync(lock);
  } catch {
    // Another one's sign stands there.
  }
}

/** Whether the process behind a sign has ended. Nothing is known of those on other machines. */
function isDead(sign: string): boolean {
  const [, signHost, pid] = SIGN.exec(sign) ?? [];
  if (signHost !== host) return false;
  if (Number(pid) === process.pid) return !ownSigns.has(sign);
  try {
    process.kill(Number(pid), 0);
    return false;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'ESRCH';
  }
}
