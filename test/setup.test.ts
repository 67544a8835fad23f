/** The set-up inside `npm start` and `npm test`, on a copy of the scripts beside stand-ins for what they start. */
import { spawnSync } from 'node:child_process';
import {
  chmodSync,
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';

/**
 * Both are set anew by `beforeEach`, and the helpers read them when called, so none of them works
 * outside a running test.
 */
let root = '';
let programs = '';
/**
 * `name` is relative to `root`, and missing folders are made on the way. The mode is set by
 * `chmodSync`, so that the umask takes nothing from it and a file that is written again gets it
 * too.
 */
const put = (name: string, text: string, mode = 0o644) => {
  const file = path.join(root, name);
  mkdirSync(path.dirname(file), { recursive: true });
  writeFileSync(file, text);
  chmodSync(file, mode);
};
/** Every step notes that it ran, in this file. */
const steps = () => {
  const log = path.join(root, 'steps');
  const done = existsSync(log) ? readFileSync(log, 'utf8').trim().split('\n') : [];
  // Reading empties the log, so each call gives only what ran since the one before, and `[]` if
  // nothing did.
  rmSync(log, { force: true });
  return done;
};
/**
 * A negative `secondsAgo` puts the file into the future, newer than anything a step has just
 * written.
 */
const aged = (name: string, secondsAgo: number) => {
  const time = Date.now() / 1000 - secondsAgo;
  utimesSync(path.join(root, name), time, time);
};

beforeEach(() => {
  // The child reports its folder with links resolved. Where the temporary folder is itself a link,
  // the paths would not compare equal without `realpathSync`.
  root = realpathSync(mkdtempSync(path.join(os.tmpdir(), 'setup-')));
  programs = path.join(root, 'programs');
  cpSync(path.join(import.meta.dirname, '../scripts'), path.join(root, 'scripts'), { recursive: true });
  // `text` is put into the program as an expression, not as a string, hence the double quoting in
  // `"'build'"`. That way `'npm ' + process.argv[2]` is worked out in the child and notes `npm
  // ci`.
  const note = (text: string) =>
    `import { appendFileSync } from 'node:fs'; appendFileSync('${root}/steps', ${text} + '\\n');`;
  put('package.json', '{ "type": "module" }');
  put('package-lock.json', '{}');
  put('src/deep/source.ts', '');
  // The `stat` is there for the count: the thread pool starts its threads with its first job, and
  // before that they would be missing from `/proc/self/task`.
  put(
    'dist/main.js',
    `import { existsSync, readdirSync } from 'node:fs';
    import { stat } from 'node:fs/promises';
    await stat('.');
    const threads = existsSync('/proc/self/task') && readdirSync('/proc/self/task').length;
    console.log(JSON.stringify({ cwd: process.cwd(), files: process.argv.slice(2), threads }));`,
  );
  put(
    'dist/find-browser.js',
    `import { existsSync } from 'node:fs'; export const findBrowser = () => existsSync('${root}/browser') ? 'b' : null;
    export const whyNoBrowser = () => '没有找到浏览器';`,
  );
  // Comes after the copy of the scripts, so that this one is run and not a `build.mjs` that came
  // with them.
  put(
    'scripts/build.mjs',
    `${note("'build'")} import { writeFileSync } from 'node:fs'; writeFileSync('${root}/dist/.built', '');`,
  );
  put(
    'npm.js',
    `${note("'npm ' + process.argv[2]")} import { mkdirSync, writeFileSync } from 'node:fs';
mkdirSync('node_modules', { recursive: true }); writeFileSync('node_modules/.package-lock.json', '');`,
  );
  // JavaScript fills in `${root}`, while `$DEBIAN_FRONTEND` and `$*` are left to the shell. Any
  // call makes the file `browser`, which is what `findBrowser` looks for.
  put(
    'programs/apt-get',
    `#!/bin/sh\necho "apt-get $DEBIAN_FRONTEND $*" >> ${root}/steps\ntouch ${root}/browser`,
    0o755,
  );
  // Drops its first argument, whatever it is, and becomes the program named by the next one.
  put('programs/sudo', '#!/bin/sh\nshift\nexec "$@"', 0o755);
  put('browser', '');
});
afterEach(() => rmSync(root, { recursive: true, force: true }));

/** A command as `npm link` makes it. */
function linked(script: string): string {
  // `kovi-reader.cjs` becomes `kovi-reader-cjs`. Without an extension `start` runs the link itself
  // and not Node with a script.
  const command = path.join(programs, script.replace('.', '-'));
  symlinkSync(path.join(root, 'scripts', script), command);
  return command;
}

/** `command`: one of the scripts, or a program that leads to one. */
function start(
  command: string,
  { cwd = root, initCwd = root, onPath = `${programs}:${process.env.PATH}`, threads = '' } = {},
) {
  const env = {
    ...process.env,
    PATH: onPath,
    INIT_CWD: initCwd,
    npm_execpath: path.join(root, 'npm.js'),
    KOVI_BROWSER: '',
    UV_THREADPOOL_SIZE: threads,
  };
  const [program, ...args] = path.extname(command) ? [process.execPath, command] : [command];
  // The space in the name shows whether the argument arrives in one piece.
  const done = spawnSync(program!, [...args, 'a b.txt'], { cwd, env, encoding: 'utf8' });
  // The steps may print before the application does, so only the last line counts. If it is no
  // JSON object, the application did not run and `application` is null.
  const last = done.stdout.trim().split('\n').at(-1)!;
  return { ...done, application: last.startsWith('{') ? JSON.parse(last) : null };
}

describe('set-up', () => {
  it('does only what is missing or old', () => {
    const script = path.join(root, 'scripts/start.cjs');
    expect(start(script).application).toMatchObject({ files: ['a b.txt'] });
    expect(steps()).toEqual(['npm ci', 'build']);

    for (const name of [
      'package.json',
      'package-lock.json',
      'scripts/build.mjs',
      'src',
      'src/deep',
      'src/deep/source.ts',
    ])
      aged(name, 60);
    start(script);
    expect(steps()).toEqual([]);

    // The source stays newer than the build that follows, so it has to be aged again before the
    // lock file is tried alone.
    aged('src/deep/source.ts', -60);
    start(script);
    expect(steps()).toEqual(['build']);

    aged('src/deep/source.ts', 60);
    aged('package-lock.json', -60);
    start(script);
    expect(steps()).toEqual(['npm ci', 'build']);
  });

  it('counts files from the folder where the command was typed', () => {
    const elsewhere = path.join(root, '别处');
    mkdirSync(elsewhere);
    expect(start(path.join(root, 'scripts/start.cjs'), { initCwd: elsewhere }).application.cwd).toBe(
      elsewhere,
    );

    // As a command of its own it may run below another npm, whose folder is not ours.
    expect(start(linked('kovi-reader.cjs'), { cwd: elsewhere }).application.cwd).toBe(elsewhere);
  });

  it.runIf(process.platform === 'linux')('has threads for disks that hang, however it is started', () => {
    // A command that was linked long ago leads to the last one.
    const commands = [
      path.join(root, 'scripts/start.cjs'),
      linked('kovi-reader.cjs'),
      linked('kovi-reader.mjs'),
    ];
    for (const command of commands) {
      expect(start(command).application.threads, command).toBeGreaterThan(64);
      // Nine threads and the few that Node has besides stay below 64, so a size chosen by the user
      // must have been kept.
      expect(start(command, { threads: '9' }).application.threads, command).toBeLessThan(64);
    }
  });

  it.runIf(process.platform === 'linux')('installs a missing browser, or tells the line that does', () => {
    const script = path.join(root, 'scripts/start.cjs');
    start(script);
    // Throws away the notes of the first start, `npm ci` and `build`.
    steps();
    rmSync(path.join(root, 'browser'));
    expect(start(script).application).not.toBeNull();
    expect(steps()).toEqual([
      expect.stringMatching(/^apt-get noninteractive .*update$/),
      expect.stringMatching(/^apt-get noninteractive .*install -y .*chromium fonts-noto-cjk zenity$/),
    ]);

    // As on Ubuntu and its relatives.
    rmSync(path.join(root, 'browser'));
    put(
      'programs/apt-cache',
      '#!/bin/sh\n[ "$2" != chromium-browser ] || echo "  Candidate: 2:1snap1"\n',
      0o755,
    );
    start(script);
    expect(steps().at(-1)).toMatch(/ install -y .* chromium-browser fonts-noto-cjk zenity$/);

    rmSync(path.join(root, 'browser'));
    rmSync(path.join(programs, 'apt-get'));
    put('programs/dnf', '#!/bin/sh', 0o755);
    // With `programs` as the whole path, a real `apt-get` on the machine cannot be found. The
    // `dnf` here does nothing, so the browser stays missing.
    const refused = start(script, { onPath: programs });
    expect(refused).toMatchObject({ status: 1, application: null });
    expect(refused.stderr).toMatch(/^没有找到.*dnf install -y chromium .*\n$/);
  });
});
