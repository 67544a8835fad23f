/** The system's dialogs through `zenity`, as GNOME and its relatives have it. */
import {
  buttonParts,
  type DialogFilter,
  type MessageBoxOptions,
  type SystemDialogs,
  TITLES,
  wholeText,
} from './dialog-types.ts';
import { type HelperAnswer, helperFailure, printedPath, runHelper } from './helper.ts';

export const zenityDialogs: SystemDialogs = {
  openFile: ({ title = TITLES.openFile, folder, filters = [] } = {}) =>
    choose([`--title=${title}`, ...startIn(folder), ...filters.map(filterOption)]),

  openFolder: ({ title = TITLES.openFolder, folder } = {}) =>
    choose(['--directory', `--title=${title}`, ...startIn(folder)]),

  saveFile: ({ title = TITLES.saveFile, proposed, filters = [] }) =>
    choose([
      '--save',
      '--confirm-overwrite',
      `--title=${title}`,
      `--filename=${proposed}`,
      ...filters.map(filterOption),
    ]),

  async messageBox(options) {
    const { accept, cancel, others, cancelIsDefault } = buttonParts(options);
    const text = [
      `--title=${options.title ?? TITLES.messageBox}`,
      '--no-markup',
      `--text=${escaped(options)}`,
    ];
    if (options.buttons.length === 1) {
      await ask([`--${options.kind}`, ...text, `--ok-label=${options.buttons[0]}`]);
      return 0;
    }
    const answer = await ask([
      '--question',
      ...text,
      `--ok-label=${options.buttons[accept]}`,
      `--cancel-label=${options.buttons[cancel]}`,
      ...others.map((index) => `--extra-button=${options.buttons[index]}`),
      ...(cancelIsDefault ? ['--default-cancel'] : []),
    ]);
    if (answer.code === 0) return accept;
    // A further button ends like a cancel, and its label is printed.
    return others.find((index) => options.buttons[index] === answer.stdout.trim()) ?? cancel;
  },
};

/** Without a slash at the end, the dialog would choose the folder within the one above. */
const startIn = (folder?: string) =>
  folder === undefined ? [] : [`--filename=${folder.replace(/\/*$/, '/')}`];

async function choose(args: readonly string[]): Promise<string | null> {
  const answer = await ask(['--file-selection', ...args]);
  return answer.code === 0 ? printedPath(answer) : null;
}

/** Code 0 is an answer, 1 a cancel, but also the end without a display. */
async function ask(args: readonly string[]): Promise<HelperAnswer> {
  const answer = await runHelper('zenity', args);
  const shown = answer.code === 0 || (answer.code === 1 && !answer.stderr.includes('cannot open display'));
  if (!shown) throw helperFailure('zenity', answer);
  return answer;
}

/** Its patterns tell capital letters from small ones. */
function filterOption({ name, extensions }: DialogFilter): string {
  const patterns = extensions.flatMap((ext) =>
    ext === '*' ? ['*'] : [`*.${ext}`, `*.${ext.toUpperCase()}`],
  );
  return `--file-filter=${name} | ${patterns.join(' ')}`;
}

/** Backslashes in its texts begin escapes. */
const escaped = (options: MessageBoxOptions) => wholeText(options).replaceAll('\\', '\\\\');
