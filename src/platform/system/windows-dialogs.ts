/**
 * The system's dialogs of Windows through PowerShell. The scripts are fixed; every text reaches them as JSON in an
 * environment variable, so that none is ever read as a command.
 */
import path from 'node:path';
import { buttonParts, type DialogFilter, type SystemDialogs, TITLES, wholeText } from './dialog-types.ts';
import { helperFailure, printedPath, runHelper } from './helper.ts';

/** The owner lies above all other windows, else the dialog may open behind ours. */
const HEAD = `
$ErrorActionPreference = 'Stop'
[Console]::OutputEncoding = New-Object Text.UTF8Encoding $false
Add-Type -AssemblyName System.Windows.Forms
[Windows.Forms.Application]::EnableVisualStyles()
$ask = $env:KOVI_DIALOG | ConvertFrom-Json
$owner = New-Object Windows.Forms.Form -Property @{ TopMost = $true }
`;

/**
 * Writes the chosen path without a line break, and nothing at all after a cancel, which still ends
 * with code 0.
 */
const OPEN_FILE = `${HEAD}
$dialog = New-Object Windows.Forms.OpenFileDialog -Property @{
  Title = $ask.title; Filter = $ask.filter; InitialDirectory = $ask.folder
}
if ($dialog.ShowDialog($owner) -eq 'OK') { [Console]::Out.Write($dialog.FileName) }
`;

/**
 * This dialog takes the title as its description, and one property is both the folder it starts in
 * and the answer.
 */
const OPEN_FOLDER = `${HEAD}
$dialog = New-Object Windows.Forms.FolderBrowserDialog -Property @{
  Description = $ask.title; SelectedPath = $ask.folder
}
if ($dialog.ShowDialog($owner) -eq 'OK') { [Console]::Out.Write($dialog.SelectedPath) }
`;

/**
 * Takes folder and file name apart, as `saveFile` has split them. The dialog itself asks before an
 * existing file is replaced.
 */
const SAVE_FILE = `${HEAD}
$dialog = New-Object Windows.Forms.SaveFileDialog -Property @{
  Title = $ask.title; Filter = $ask.filter; InitialDirectory = $ask.folder; FileName = $ask.name
}
if ($dialog.ShowDialog($owner) -eq 'OK') { [Console]::Out.Write($dialog.FileName) }
`;

/** The system's own message box knows no button texts but its own. */
const MESSAGE_BOX = `${HEAD}
$form = New-Object Windows.Forms.Form -Property @{
  Text = $ask.title; TopMost = $true; StartPosition = 'CenterScreen'; FormBorderStyle = 'FixedDialog'
  MinimizeBox = $false; MaximizeBox = $false; AutoSize = $true; AutoSizeMode = 'GrowAndShrink'
}
$rows = New-Object Windows.Forms.FlowLayoutPanel -Property @{
  FlowDirection = 'TopDown'; AutoSize = $true; Padding = New-Object Windows.Forms.Padding 16
}
$rows.Controls.Add((New-Object Windows.Forms.Label -Property @{
  Text = $ask.text; AutoSize = $true; UseMnemonic = $false; MaximumSize = New-Object Drawing.Size 460, 0
}))
$bar = New-Object Windows.Forms.FlowLayoutPanel -Property @{
  AutoSize = $true; Anchor = 'Right'; Margin = New-Object Windows.Forms.Padding 0, 16, 0, 0
}
$script:pressed = $ask.cancel
for ($i = 0; $i -lt $ask.buttons.Count; $i++) {
  $button = New-Object Windows.Forms.Button -Property @{
    Text = $ask.buttons[$i]; Tag = $i; AutoSize = $true; UseMnemonic = $false
  }
  $button.Add_Click({ $script:pressed = $this.Tag; $form.Close() })
  $bar.Controls.Add($button)
  if ($i -eq $ask.default) { $form.AcceptButton = $button; $form.ActiveControl = $button }
  if ($i -eq $ask.cancel) { $form.CancelButton = $button }
}
$rows.Controls.Add($bar)
$form.Controls.Add($rows)
[void]$form.ShowDialog($owner)
[Console]::Out.Write($script:pressed)
`;

/**
 * Each method turns its options into one question for a fixed script. The three choosers pass on
 * the path or null; `messageBox` answers with the index of a button.
 */
export const windowsDialogs: SystemDialogs = {
  openFile: ({ title = TITLES.openFile, folder = '', filters = [] } = {}) =>
    ask(OPEN_FILE, { title, folder, filter: filterText(filters) }),

  openFolder: ({ title = TITLES.openFolder, folder = '' } = {}) => ask(OPEN_FOLDER, { title, folder }),

  saveFile({ title = TITLES.saveFile, proposed, filters = [] }) {
    // The Windows rules are named outright, so backslashes split the path: `C:\Docs\a.txt` gives
    // the folder `C:\Docs` and the name `a.txt`.
    const { dir: folder, base: name } = path.win32.parse(proposed);
    return ask(SAVE_FILE, { title, folder, name, filter: filterText(filters) });
  },

  // The script starts with the cancel index as its answer and replaces it on a click, so closing
  // the window by its frame counts as a cancel.
  async messageBox(options) {
    const { cancel } = buttonParts(options);
    const pressed = await ask(MESSAGE_BOX, {
      title: options.title ?? TITLES.messageBox,
      text: wholeText(options),
      buttons: options.buttons,
      default: options.defaultButton ?? 0,
      cancel,
    });
    // The index arrives as text: a click on the second button prints "1", which becomes 1.
    return pressed === null ? cancel : Number(pressed);
  },
};

/** What the script printed; nothing for a cancel. */
async function ask(script: string, question: Readonly<Record<string, unknown>>): Promise<string | null> {
  // PowerShell expects an encoded command as Base64 over UTF-16LE. In this form line breaks and
  // quotes of the script need no escaping on the command line.
  const command = Buffer.from(script, 'utf16le').toString('base64');
  // Windows Forms dialogs need a single-threaded apartment, hence `-STA`. `-NonInteractive` only
  // bars prompts in the console, not these windows.
  const args = [
    '-NoProfile',
    '-NonInteractive',
    '-STA',
    '-ExecutionPolicy',
    'Bypass',
    '-EncodedCommand',
    command,
  ];
  const answer = await runHelper('powershell.exe', args, { KOVI_DIALOG: JSON.stringify(question) });
  // A cancel ends with code 0 too, so any other code means that the script broke off; HEAD makes
  // every error end it.
  if (answer.code !== 0) throw helperFailure('PowerShell', answer);
  return printedPath(answer);
}

/**
 * Builds the form that Windows file dialogs read, label and patterns in turn: Images with png and
 * jpg becomes `Images|*.png;*.jpg`. The extension `*` becomes `*.*`, and further filters follow
 * after another bar.
 */
function filterText(filters: readonly DialogFilter[]): string {
  return filters
    .map(
      ({ name, extensions }) =>
        `${name}|${extensions.map((ext) => (ext === '*' ? '*.*' : `*.${ext}`)).join(';')}`,
    )
    .join('|');
}
