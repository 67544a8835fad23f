/** The system's dialogs through `kdialog`, as KDE has it. */
import { homedir } from 'node:os';
import path from 'node:path';
import {
  buttonParts,
  type DialogFilter,
  type MessageBoxOptions,
  type SystemDialogs,
  TITLES,
  wholeText,
} from './dialog-types.ts';
import { type HelperAnswer, helperFailure, printedPath, runHelper } from './helper.ts';

const BOXES = { info: '--msgbox', warning: '--sorry', error: '--error' } as const;

export const kdialogDialogs: SystemDialogs = {
  openFile: ({ title = TITLES.openFile, folder = homedir(), filters = [] } = {}) =>
    choose(['--title', title, '--getopenfilename', folder, ...filterArgument(filters)]),

  openFolder: ({ title = TITLES.openFolder, folder = homedir() } = {}) =>
    choose(['--title', title, '--getexistingdirectory', folder]),

  // An absolute `proposed` stays as it is, and a relative one is placed in the home folder.
  saveFile: ({ title = TITLES.saveFile, proposed, filters = [] }) =>
    choose([
      '--title',
      title,
      '--getsavefilename',
      path.resolve(homedir(), proposed),
      ...filterArgument(filters),
    ]),

  async messageBox(options) {
    const title = ['--title', options.title ?? TITLES.messageBox];
    const { buttons } = options;
    if (buttons.length === 1) {
      // With a single button the exit code makes no difference: codes 0 to 2 all answer index 0.
      await ask([...title, '--ok-label', buttons[0]!, BOXES[options.kind], escaped(options)]);
      return 0;
    }
    // It has boxes of two and of three buttons, with the codes 0, 1 and 2 in the order of the labels.
    const { accept, cancel, others } = buttonParts(options);
    // Holds indexes into `buttons`, in the order of the exit codes. With accept 1, others [0] and
    // cancel 2 it is [1, 0, 2], so code 1 answers button 0.
    const shown = [accept, ...others, cancel];
    const labels =
      shown.length === 2 ? ['--yes-label', '--no-label'] : ['--yes-label', '--no-label', '--cancel-label'];
    const answer = await ask([
      ...title,
      ...labels.flatMap((label, index) => [label, buttons[shown[index]!]!]),
      shown.length === 2 ? '--yesno' : '--yesnocancel',
      escaped(options),
    ]);
    // With two buttons, code 2 finds no entry and counts as cancel.
    return shown[answer.code ?? -1] ?? cancel;
  },
};

async function choose(args: readonly string[]): Promise<string | null> {
  const answer = await ask(args);
  // Codes 1 and 2 both become null, the same as an empty path.
  return answer.code === 0 ? printedPath(answer) : null;
}

/**
 * Lets codes 0 to 2 through for the caller to interpret; a higher one or a signal throws.
 * `HelperMissing` passes unchanged, which is what makes `systemDialogs` try its next way.
 */
async function ask(args: readonly string[]): Promise<HelperAnswer> {
  const answer = await runHelper('kdialog', args);
  if (answer.code === null || answer.code > 2) throw helperFailure('kdialog', answer);
  return answer;
}

/**
 * A filter named Text with txt and md becomes `Text (*.txt *.md)`, and several are joined by `;;`
 * into one argument. Without filters the argument is left out altogether.
 */
function filterArgument(filters: readonly DialogFilter[]): string[] {
  const groups = filters.map(({ name, extensions }) => {
    const patterns = extensions.map((ext) => (ext === '*' ? '*' : `*.${ext}`));
    return `${name} (${patterns.join(' ')})`;
  });
  return groups.length > 0 ? [groups.join(';;')] : [];
}

/** Backslashes in its texts begin escapes. */
const escaped = (options: MessageBoxOptions) => wholeText(options).replaceAll('\\', '\\\\');
