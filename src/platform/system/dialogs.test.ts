/*
 * Runs the dialogs and the opening of folders and addresses against real child processes, with
 * shell scripts in place of the system's programs. Each test gets an empty folder as its whole
 * PATH, writes the scripts it needs there, makes the call, and then checks the result or the
 * arguments that the script wrote to a file beside itself. The platform is passed in, so one host
 * can test the ways of all systems.
 */
import { chmodSync, existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { systemDialogs } from './dialogs.ts';
import { openAddressInSystem, openFolderInSystem } from './open.ts';

let folder = '';
beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'dialogs-'));
  // Nothing but the programs of the test, and what their shell needs.
  vi.stubEnv('PATH', folder);
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true, force: true });
});

/**
 * What is left out means exit code 0 and no output.
 */
interface Answer {
  readonly code?: number;
  readonly stdout?: string;
  readonly stderr?: string;
}

/** Puts a program of this name on PATH that answers as told; the result reads the arguments it was given. */
function fake(name: string, { code = 0, stdout = '', stderr = '' }: Answer = {}): () => string[] {
  const file = path.join(folder, name);
  // A single quote ends the quoted text, stands escaped, and opens it again: don't becomes
  // 'don'\''t'.
  const quoted = (text: string) => `'${text.replaceAll("'", "'\\''")}'`;
  // Each argument ends with a zero byte, the one character it cannot contain, so spaces and line
  // breaks in it survive. Each run overwrites the arguments of the run before.
  writeFileSync(
    file,
    `#!/bin/sh
for argument; do printf '%s\\0' "$argument"; done > "$0.arguments"
printf %s ${quoted(stdout)}; printf %s ${quoted(stderr)} >&2
exit ${code}`,
  );
  // A newly written file isn't executable. Writing over it later keeps this mode, which the tests
  // that replace a script's text rely on.
  chmodSync(file, 0o755);
  // The last zero byte leaves an empty entry behind it, which slice removes. A program that never
  // ran and one that ran without arguments both give an empty list.
  return () =>
    existsSync(`${file}.arguments`) ? readFileSync(`${file}.arguments`, 'utf8').split('\0').slice(0, -1) : [];
}

/**
 * How each program reports a cancel. Zenity's comes with a harmless warning on stderr, so output
 * there alone must not count as a failure; PowerShell's is a success that prints nothing.
 */
const SYSTEMS = [
  {
    platform: 'linux',
    desktop: 'GNOME',
    program: 'zenity',
    cancel: { code: 1, stderr: 'Gtk-WARNING: a theme is missing' },
  },
  { platform: 'linux', desktop: 'KDE', program: 'kdialog', cancel: { code: 1 } },
  {
    platform: 'darwin',
    desktop: '',
    program: 'osascript',
    cancel: { code: 1, stderr: 'User canceled. (-128)' },
  },
  { platform: 'win32', desktop: '', program: 'powershell.exe', cancel: {} },
] as const;

// Its stand-ins for programs are scripts, which Windows doesn't start.
const suite = describe.skipIf(process.platform === 'win32');

suite.each(SYSTEMS)('systemDialogs through $program', ({ platform, desktop, program, cancel }) => {
  // Made while the tests are collected, before beforeEach sets PATH, so the program has to be
  // looked up at each call.
  const dialogs = systemDialogs(platform, desktop);
  const offer = { kind: 'info', message: '发现新版本', buttons: ['下载并安装', '稍后'] } as const;

  it('answers the chosen path as it is on disk, and null for a cancel', async () => {
    // The path has a line break of its own: only the one that the program adds at the end may go.
    const chosen = '/书 架/第一行\n第二行 .txt';
    fake(program, { stdout: `${chosen}\n` });
    expect(await dialogs.openFile()).toBe(chosen);
    expect(await dialogs.openFolder()).toBe(chosen);
    expect(await dialogs.saveFile({ proposed: '-摘录.txt' })).toBe(chosen);

    fake(program, cancel);
    expect(await dialogs.openFile()).toBeNull();
    expect(await dialogs.openFolder()).toBeNull();
    expect(await dialogs.saveFile({ proposed: '-摘录.txt' })).toBeNull();
    // Without a cancelButton the last button is the answer: index 1 of two.
    expect(await dialogs.messageBox(offer)).toBe(1);
  });

  it('starts in the folder that is named', async () => {
    const given = fake(program);
    if (platform === 'win32') {
      // Here the options travel in an environment variable, not as arguments, so the script prints
      // that variable and it comes back as the chosen path.
      writeFileSync(path.join(folder, program), '#!/bin/sh\nprintf %s "$KOVI_DIALOG"');
      expect(await dialogs.openFile({ folder: '/书 架' })).toContain('"folder":"/书 架"');
      return;
    }
    await dialogs.openFile({ folder: '/书 架' });
    expect(given().join()).toContain('/书 架');
    await dialogs.openFolder({ folder: '/书 架' });
    expect(given().join()).toContain('/书 架');
  });

  it('says why when the program fails or is missing', async () => {
    fake(program, { code: 255, stderr: 'first line\nno such thing' });
    // The dot doesn't match a line break, so the reason must stand on the same line as the
    // introduction.
    await expect(dialogs.openFile()).rejects.toThrow(/系统对话框.*no such thing/);
    // Now the folder holds no program at all, so on Linux the other helper is missing too.
    rmSync(path.join(folder, program));
    await expect(dialogs.messageBox(offer)).rejects.toThrow(/请安装 zenity|找不到/);
  });
});

suite('systemDialogs', () => {
  it('gives zenity every text as data, and the type list in both letter cases', async () => {
    const given = fake('zenity');
    await systemDialogs('linux', '').saveFile({
      title: '$(touch x) "保存"',
      proposed: '/书/a b.txt',
      filters: [
        { name: '表格', extensions: ['csv', 'tsv'] },
        { name: '所有文件', extensions: ['*'] },
      ],
    });
    // The title arrives unchanged as one argument, so no shell has read its $(touch x) or its
    // quotes. The star stays a bare * and gets no letter cases.
    expect(given()).toEqual([
      '--file-selection',
      '--save',
      '--confirm-overwrite',
      '--title=$(touch x) "保存"',
      '--filename=/书/a b.txt',
      '--file-filter=表格 | *.csv *.CSV *.tsv *.TSV',
      '--file-filter=所有文件 | *',
    ]);
  });

  it('tells PowerShell folder and name apart', async () => {
    fake('powershell.exe');
    writeFileSync(path.join(folder, 'powershell.exe'), '#!/bin/sh\nprintf %s "$KOVI_DIALOG"');
    const asked = await systemDialogs('win32', '').saveFile({ proposed: 'C:\\书 架\\a b.txt' });
    // The path must be split by Windows rules even on this host, whose own rules don't split at a
    // backslash.
    expect(JSON.parse(asked!)).toMatchObject({ folder: 'C:\\书 架', name: 'a b.txt' });
  });

  // Zenity tells the middle button from a cancel only by the label it prints, as both exit with 1.
  // For kdialog the exit code decides, osascript prints the label and PowerShell the index.
  it.each([
    ['zenity', { code: 0 }, 0],
    ['zenity', { code: 1, stdout: '不保存\n' }, 1],
    ['zenity', { code: 1 }, 2],
    ['kdialog', { code: 0 }, 0],
    ['kdialog', { code: 1 }, 1],
    ['kdialog', { code: 2 }, 2],
    ['osascript', { stdout: '不保存\n' }, 1],
    ['powershell.exe', { stdout: '1' }, 1],
  ] as const)('tells the pressed button of a box through %s (%o)', async (program, answer, pressed) => {
    fake(program, answer);
    const { platform, desktop } = SYSTEMS.find((system) => system.program === program)!;
    const box = { kind: 'warning', message: '保存吗？', buttons: ['保存', '不保存', '取消'] } as const;
    expect(await systemDialogs(platform, desktop).messageBox(box)).toBe(pressed);
  });

  it('falls back to the other helper of Linux', async () => {
    // GNOME would get zenity, but only kdialog is on PATH.
    fake('kdialog', { stdout: '/a.txt\n' });
    expect(await systemDialogs('linux', 'GNOME').openFile()).toBe('/a.txt');
  });

  it('does not take a missing display for a cancel', async () => {
    // The exit code is that of a cancel; only the text on stderr tells the two apart.
    fake('zenity', { code: 1, stderr: '(zenity:1): Gtk-WARNING **: cannot open display: ' });
    await expect(systemDialogs('linux', '').openFile()).rejects.toThrow('cannot open display');
  });
});

suite('opening in the system', () => {
  it('hands over folders that exist', async () => {
    const given = fake('xdg-open');
    await openFolderInSystem(folder, 'linux');
    expect(given()).toEqual([folder]);
    // This path exists but is a file, and is refused like a missing folder.
    await expect(openFolderInSystem(path.join(folder, 'xdg-open'), 'linux')).rejects.toThrow('文件夹不存在');
    fake('xdg-open', { code: 3 });
    await expect(openFolderInSystem(folder, 'linux')).rejects.toThrow('没有能打开它的程序');
  });

  it('hands over web and mail addresses and nothing else', async () => {
    const given = fake('xdg-open');
    await openAddressInSystem('HTTPS://example.org/书?a=1&b=$(x)', 'linux');
    // The address is passed on in its parsed form: the scheme in lower case, 书 as its UTF-8 bytes
    // in percent form, and $(x) as plain text.
    expect(given()).toEqual(['https://example.org/%E4%B9%A6?a=1&b=$(x)']);
    // Three have another scheme; --help and the empty text don't parse as addresses at all.
    for (const address of ['file:///etc/passwd', 'javascript:alert(1)', '--help', 'vscode://x', '']) {
      await expect(openAddressInSystem(address, 'linux')).rejects.toThrow('只能打开');
    }
    expect(given()).toHaveLength(1);
  });
});
