/** Starts a downloaded installer so that it outlives the application. */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';

/** Install without questions, then start the application again. */
const INSTALLER_ARGS = ['/S', '--updated'];

export type StartProgram = (program: string, args: readonly string[]) => ChildProcess;

const startDetached: StartProgram = (program, args) =>
  spawn(program, args, { detached: true, stdio: 'ignore' });

/** Completes when the installer runs; fails when the system refuses to start it. */
export async function applyUpdate(installerPath: string, start: StartProgram = startDetached): Promise<void> {
  const installer = start(installerPath, INSTALLER_ARGS);
  await once(installer, 'spawn');
  installer.unref();
}
