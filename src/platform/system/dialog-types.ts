/** What the main process asks of the system's own dialogs. Each system answers it in a module of its own. */

/** One entry of a dialog's type list: extensions without dots, "*" for any file. */
export interface DialogFilter {
  readonly name: string;
  readonly extensions: readonly string[];
}

export interface OpenFolderOptions {
  readonly title?: string;
  /** Where the dialog starts; without it, where the system thinks best. */
  readonly folder?: string;
}

export interface OpenFileOptions extends OpenFolderOptions {
  /** The first is in force when the dialog opens. */
  readonly filters?: readonly DialogFilter[];
}

export interface SaveFileOptions {
  readonly title?: string;
  /** A name, or a whole path that also says where the dialog starts. */
  readonly proposed: string;
  readonly filters?: readonly DialogFilter[];
}

export interface MessageBoxOptions {
  readonly kind: 'info' | 'warning' | 'error';
  readonly title?: string;
  readonly message: string;
  readonly detail?: string;
  /** One to three. */
  readonly buttons: readonly string[];
  /** The button that Enter presses; default the first. */
  readonly defaultButton?: number;
  /** The answer when the box is closed without a button; default the last. */
  readonly cancelButton?: number;
}

/**
 * Paths are absolute; null means cancelled. A dialog that cannot be shown fails with a sentence for the person.
 * Before a file is replaced the save dialog has asked.
 */
export interface SystemDialogs {
  openFile(options?: OpenFileOptions): Promise<string | null>;
  openFolder(options?: OpenFolderOptions): Promise<string | null>;
  saveFile(options: SaveFileOptions): Promise<string | null>;
  /** The index of the pressed button. */
  messageBox(options: MessageBoxOptions): Promise<number>;
}

export const TITLES = {
  openFile: '打开文件',
  openFolder: '选择文件夹',
  saveFile: '保存',
  messageBox: '澄页阅读器',
} as const;

/** Message and detail as one text, for boxes without a place of its own for the detail. */
export function wholeText(options: MessageBoxOptions): string {
  return options.detail ? `${options.message}\n\n${options.detail}` : options.message;
}

/** The buttons by their part: the two that every system has, and those between them. */
export function buttonParts({
  buttons,
  defaultButton = 0,
  cancelButton = buttons.length - 1,
}: MessageBoxOptions) {
  const accept =
    defaultButton === cancelButton ? buttons.findIndex((_, index) => index !== cancelButton) : defaultButton;
  const others = buttons
    .map((_, index) => index)
    .filter((index) => index !== accept && index !== cancelButton);
  return { accept, cancel: cancelButton, others, cancelIsDefault: defaultButton === cancelButton };
}
