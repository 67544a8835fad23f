/** The elements of the page's markup that its modules drive, by id. One that is missing is a fault found at the start. */

const BUTTONS = [
  ...[
    'btn-open',
    'btn-open-folder',
    'btn-close-file',
    'btn-close-folder',
    'btn-import-data',
    'btn-export',
    'btn-new-window',
  ],
  ...['btn-tree', 'btn-refresh', 'btn-narrate', 'btn-settings', 'btn-conflict'],
  ...['ft-close', 'welcome-open-file', 'welcome-open-folder', 'opt-btn', 'text-hits', 'text-encoding'],
  ...[
    'suggest-accept',
    'suggest-dismiss',
    'unreadable-dismiss',
    'file-changed-refresh',
    'file-changed-dismiss',
  ],
  ...['conflict-reload', 'conflict-keep', 'conflict-dismiss'],
  ...['unsaved-save', 'unsaved-discard', 'unsaved-cancel'],
  ...['settings-close', 'about-check-update', 'np-pos-clear', 'ds-import', 'ds-export', 'ds-conflict'],
  ...['fs-open-style', 'fs-save-default', 'fa-open-style', 'fe-open-encoding'],
] as const;

/**
 * Typed as selects so that `value` and `options` can be used without a cast.
 */
const SELECTS = ['set-theme', 'set-size', 'narration-set-speed', 'narration-set-speaker'] as const;

const INPUTS = ['ft-filter'] as const;

const DIALOGS = ['unsaved-dialog'] as const;

/**
 * For elements that need nothing beyond what every `HTMLElement` has, such as `hidden`,
 * `textContent` or `focus()`. An id whose element needs `value` or `showModal()` belongs in one of
 * the lists above.
 */
const OTHERS = [
  ...['titlebar', 'tb-title', 'menubar', 'info', 'heard'],
  ...['main', 'file-tree', 'ft-name', 'file-tree-list'],
  ...[
    'stage',
    'text-view',
    'minimap',
    'mm-bubble',
    'text-index',
    'opening-hint',
    'welcome',
    'welcome-projects',
  ],
  ...[
    'suggest-bar',
    'suggest-text',
    'unreadable-bar',
    'unreadable-text',
    'file-changed-bar',
    'file-changed-text',
    'conflict-banner',
    'conflict-msg',
  ],
  ...['text-bar', 'text-status', 'text-pos', 'view-mode-seg', 'change-mode-seg'],
  ...['unsaved-title', 'unsaved-reasons'],
  ...['settings-overlay', 'settings-sidebar', 'settings-lvl2', 'settings-content'],
  ...['narration-voices', 'about-version', 'about-update-state'],
  ...['dp-rows', 'dp-notes', 'dp-status'],
] as const;

/**
 * Relies on the lists being `as const`: `Ids[number]` is then the union of the literal ids, so a
 * misspelt id fails to compile. With a plain `string[]` any key would pass.
 */
type Named<Ids extends readonly string[], Type> = Readonly<Record<Ids[number], Type>>;

export type PageElements = Named<typeof BUTTONS, HTMLButtonElement> &
  Named<typeof SELECTS, HTMLSelectElement> &
  Named<typeof INPUTS, HTMLInputElement> &
  Named<typeof DIALOGS, HTMLDialogElement> &
  Named<typeof OTHERS, HTMLElement>;

/**
 * Looks each id up once, list by list, and throws at the first that is missing. The result holds
 * the elements found at that moment, so one that is replaced in the markup later would still be
 * the old one here.
 */
export function findElements(root: Document): PageElements {
  const ids = [...BUTTONS, ...SELECTS, ...INPUTS, ...DIALOGS, ...OTHERS];
  const found = ids.map((id) => {
    const element = root.getElementById(id);
    // Only presence is tested, not the tag: which type an element gets rests on the list its id
    // stands in.
    if (!element) throw new TypeError(`The page has no element "${id}"`);
    return [id, element];
  });
  // The pairs are inferred as plain arrays, so this yields `any` and the compiler doesn't compare
  // it with `PageElements`.
  return Object.fromEntries(found);
}
