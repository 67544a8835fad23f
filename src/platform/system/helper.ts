/**
 * Runs the small programs through which the system shows its dialogs: started with a list of arguments, never through
 * a shell, and ended with us should they still be open then.
 */
import { execFile } from 'node:child_process';
import { utf8Locale } from './locale.ts';

export interface HelperAnswer {
  /** Null when it was ended by a signal. */
  readonly code: number | null;
  readonly stdout: string;
  readonly stderr: string;
}

export class HelperMissing extends Error {}

/** Fails with `HelperMissing` when the program is not on this machine; any exit code is an answer. */
export function runHelper(
  program: string,
  args: readonly string[],
  env: Readonly<Record<string, string>> = {},
): Promise<HelperAnswer> {
  return new Promise((resolve, reject) => {
    const end = () => child.kill();
    const child = execFile(
      program,
      args,
      { encoding: 'utf8', env: { ...process.env, ...utf8Locale(process.env), ...env }, windowsHide: true },
      (error, stdout, stderr) => {
        process.off('exit', end);
        if (error?.code === 'ENOENT') reject(new HelperMissing(program));
        else if (typeof error?.code === 'string') reject(error);
        else resolve({ code: error ? (error.code ?? null) : 0, stdout, stderr });
      },
    );
    process.once('exit', end);
  });
}

/** The path a helper printed: its last line break is not part of it, any other may be. */
export const printedPath = (answer: HelperAnswer): string | null =>
  answer.stdout.replace(/\r?\n$/, '') || null;

/** The person-facing failure of a helper that ended with neither an answer nor a cancel. */
export function helperFailure(program: string, answer: HelperAnswer): Error {
  const reason = answer.stderr.trim().split('\n').at(-1) || `退出码 ${answer.code}`;
  return new Error(`系统对话框（${program}）没有打开：${reason}`);
}
