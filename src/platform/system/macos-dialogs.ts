/** The system's dialogs of macOS through `osascript`. The scripts are fixed; every text reaches them as an argument. */
import path from 'node:path';
import { buttonParts, type MessageBoxOptions, type SystemDialogs, TITLES } from './dialog-types.ts';
import { helperFailure, printedPath, runHelper } from './helper.ts';

const open = (what: 'file' | 'folder') => `on run {theTitle, theFolder}
  activate
  if theFolder is "" then
    set chosen to choose ${what} with prompt theTitle
  else
    set chosen to choose ${what} with prompt theTitle default location (POSIX file theFolder)
  end if
  POSIX path of chosen
end run`;

const SAVE_FILE = `on run {theTitle, theName, theFolder}
  activate
  if theFolder is "" then
    set chosen to choose file name with prompt theTitle default name theName
  else
    set chosen to choose file name with prompt theTitle default name theName default location (POSIX file theFolder)
  end if
  POSIX path of chosen
end run`;

const ALERT_KINDS = { info: 'informational', warning: 'warning', error: 'critical' } as const;

const alert = (kind: MessageBoxOptions['kind']) => `on run argv
  activate
  set theButtons to items 4 thru -1 of argv
  set answer to display alert (item 1 of argv) message (item 2 of argv) as ${ALERT_KINDS[kind]} ¬
    buttons theButtons default button (item 3 of argv)
  button returned of answer
end run`;

export const macDialogs: SystemDialogs = {
  // The system has no type list here: every file can be chosen, as with the list's first entry.
  openFile: ({ title = TITLES.openFile, folder = '' } = {}) => ask(open('file'), [title, folder]),

  openFolder: async ({ title = TITLES.openFolder, folder = '' } = {}) => {
    const chosen = await ask(open('folder'), [title, folder]);
    return chosen && chosen.length > 1 ? chosen.replace(/\/$/, '') : chosen;
  },

  saveFile({ title = TITLES.saveFile, proposed }) {
    const folder = path.isAbsolute(proposed) ? path.dirname(proposed) : '';
    return ask(SAVE_FILE, [title, path.basename(proposed), folder]);
  },

  async messageBox(options) {
    const { accept, cancel, others, cancelIsDefault } = buttonParts(options);
    // The system expects the main button last, at the right.
    const order = options.buttons.length === 1 ? [0] : [cancel, ...others, accept];
    const labels = order.map((index) => options.buttons[index]!);
    const main = cancelIsDefault ? labels[0]! : labels.at(-1)!;
    const pressed = await ask(alert(options.kind), [options.message, options.detail ?? '', main, ...labels]);
    return pressed === null ? cancel : options.buttons.indexOf(pressed);
  },
};

/** What the script answered, or null for a cancel, which the system reports as error -128. */
async function ask(script: string, args: readonly string[]): Promise<string | null> {
  const answer = await runHelper('osascript', ['-e', script, '--', ...args]);
  if (answer.code === 0) return printedPath(answer);
  if (answer.stderr.includes('(-128)')) return null;
  throw helperFailure('osascript', answer);
}
