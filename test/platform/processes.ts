/** What the system knows of an application's processes; on Linux alone. */
import { readdirSync, readFileSync, readlinkSync } from 'node:fs';

const read = (file: string) => {
  try {
    return readFileSync(file, 'utf8');
  } catch {
    return '';
  }
};

/** The processes that name the user-data folder on their command line: main process and browser. */
export function processesOf(userDataDir: string): number[] {
  return readdirSync('/proc')
    .filter((name) => /^\d+$/.test(name) && read(`/proc/${name}/cmdline`).includes(userDataDir))
    .map(Number);
}

/** How many TCP ports the processes listen on. */
export function openPorts(processes: readonly number[]): number {
  const held = new Set(processes.flatMap(socketsOf));
  const listening = ['/proc/net/tcp', '/proc/net/tcp6']
    .flatMap((file) => read(file).split('\n').slice(1))
    .map((line) => line.trim().split(/\s+/))
    .filter(([, , , state]) => state === '0A');
  return listening.filter((fields) => held.has(fields[9]!)).length;
}

/** The inodes of a process's sockets. */
function socketsOf(pid: number): string[] {
  const folder = `/proc/${pid}/fd`;
  try {
    return readdirSync(folder).flatMap(
      (fd) => /^socket:\[(\d+)\]$/.exec(readlinkSync(`${folder}/${fd}`))?.[1] ?? [],
    );
  } catch {
    return [];
  }
}
