/**
 * The menu bar: which menus and items exist, and under which state of the page an item is shown, enabled or checked.
 * Nothing else decides when a menu item may be used. What a file can do is read from its domain's declaration.
 */

import { editCapabilityOf, specOf } from '../text/domains.ts';
import { availability } from './option-rules.ts';
import type { LensIntent, ViewSegment } from './view-switch.ts';

/**
 * A flag left out counts as not set, so `{}`, the default of `visibleMenus`, describes a page with
 * nothing open.
 */
export interface MenuContext {
  readonly hasFile?: boolean;
  /** A comparison shows, with or without a file beneath. */
  readonly isComparing?: boolean;
  readonly hasProject?: boolean;
  readonly treeOpen?: boolean;
  readonly domain?: string | null;
  /** false only when the open file cannot be read aloud. */
  readonly canNarrate?: boolean;
  readonly hasConflict?: boolean;
  readonly hasOutline?: boolean;
  readonly editActive?: boolean;
  readonly viewSegments?: readonly ViewSegment[];
  /** The way a text is viewed. */
  readonly viewMode?: string;
}

/**
 * `gate` leaves the reason empty when `ok` holds, and `itemsOf` copies a reason to an item only
 * when it doesn't.
 */
interface Gate {
  readonly ok: boolean;
  readonly reason: string;
}

const NO_FILE = '请先打开一个文件';

/** Failing, these leave an item greyed with a reason: people should know what the program can do. */
const ENABLE_CONDITIONS = {
  file: ({ hasFile }) => gate(hasFile, NO_FILE),
  // A comparison alone is enough here, so searching and reading again work without a file beneath,
  // while the items under `file` stay grey.
  shown: ({ hasFile, isComparing }) => gate(hasFile || isComparing, NO_FILE),
  project: ({ hasProject }) => gate(hasProject, '请先打开一个文件夹作为项目'),
  // Without a file the reason is the missing file, not the file type. An absent `canNarrate`
  // passes, since the test is against `false` itself.
  narrate: (context) => withFile(context, gate(context.canNarrate !== false, '当前文件类型不支持朗读')),
  fog({ viewMode }) {
    // The option set is empty, so it is the view mode that can fail here: "json" greys the item,
    // and an undefined mode counts as "plain". The missing file needs no reason, because
    // `SHOW_CONDITIONS.fog` has already left the item out.
    const { available, reason } = availability('fog', {}, viewMode);
    return gate(available, reason);
  },
  // The capability is worked out before `withFile` looks at the file, so `editCapabilityOf` is
  // also called with no domain.
  canEdit: (context) => withFile(context, editCapabilityOf(context.domain)),
} satisfies Record<string, (context: MenuContext) => Gate>;

/** Failing, these leave an item out, where a greyed one would be noise. */
const SHOW_CONDITIONS = {
  fog: ({ hasFile, domain }) => !!hasFile && hasFog(domain),
  // Chapters show as soon as a file is open; an outline also waits until one has been found. The
  // domain's declaration is read first, even when no file is open.
  toc: ({ hasFile, domain, hasOutline }) => {
    const { toc } = specOf(domain);
    return !!hasFile && (toc === 'chapters' || (toc === 'outline' && hasOutline === true));
  },
  // Left out in one case: a file of an unsearchable domain is open and no comparison shows. With
  // nothing open the item stays, and `when: 'shown'` greys it.
  searchable: ({ hasFile, isComparing, domain }) => !hasFile || !!isComparing || specOf(domain).searchable,
  conflict: ({ hasConflict }) => !!hasConflict,
} satisfies Record<string, (context: MenuContext) => boolean>;

/** A check mark, on enabled items only. */
const ACTIVE_CONDITIONS = {
  tree: ({ treeOpen }) => !!treeOpen,
  editing: ({ editActive }) => !!editActive,
} satisfies Record<string, (context: MenuContext) => boolean>;

/**
 * `show` is judged first and drops the entry; `when` then greys what is left. Without either, the
 * item is there and enabled. The `keyof` types make a misspelt condition a type error.
 */
interface ActionEntry {
  readonly action: string;
  readonly label: string;
  /** Shown only; the keys are bound elsewhere. */
  readonly shortcut?: string;
  /** The key leads here only with a file open, or only without one. */
  readonly keyNeedsFile?: boolean;
  readonly when?: keyof typeof ENABLE_CONDITIONS;
  readonly show?: keyof typeof SHOW_CONDITIONS;
  readonly activeWhen?: keyof typeof ACTIVE_CONDITIONS;
}

interface SeparatorEntry {
  readonly sep: true;
  readonly show?: keyof typeof SHOW_CONDITIONS;
}

/** The place of the view segments. */
interface ViewModesEntry {
  /**
   * `itemsOf` tells entries apart by the presence of `sep` and `kind`, so an action entry must
   * have neither key.
   */
  readonly kind: 'view-modes';
  readonly when: keyof typeof ENABLE_CONDITIONS;
  /**
   * Declared so that `show` can be read from any entry of the union without narrowing it first.
   */
  readonly show?: undefined;
}

interface MenuDeclaration {
  readonly id: string;
  readonly label: string;
  readonly items: readonly (ActionEntry | SeparatorEntry | ViewModesEntry)[];
}

export interface ActionItem {
  readonly kind: 'action';
  readonly action: string;
  readonly label: string;
  readonly shortcut?: string;
  readonly enabled: boolean;
  /** Present on a disabled item. */
  readonly reason?: string;
  /**
   * Left out when not active, never `false`.
   */
  readonly active?: true;
}

export interface ViewModeItem {
  readonly kind: 'view-mode';
  readonly action: `view.mode:${string}`;
  readonly label: string;
  /**
   * Also false for a static segment, which then has no reason when the gate itself passes.
   */
  readonly enabled: boolean;
  /** A label, never a choice. */
  readonly static: boolean;
  readonly active: boolean;
  readonly intent: LensIntent | null;
  readonly reason?: string;
}

/**
 * The optional `kind` lets a reader of `MenuItem` test `kind` on any item; an undefined one means
 * a separator.
 */
export interface SeparatorItem {
  readonly kind?: undefined;
  readonly sep: true;
}

export type MenuItem = ActionItem | ViewModeItem | SeparatorItem;

export interface Menu {
  readonly id: string;
  readonly label: string;
  readonly items: readonly MenuItem[];
}

/**
 * Menus and items are drawn in this order. `Ctrl+,` stands twice with opposite `keyNeedsFile`, so
 * it is printed beside one of the two items at a time.
 */
const MENUS: readonly MenuDeclaration[] = [
  {
    id: 'file',
    label: '文件',
    items: [
      { action: 'file.open', label: '打开文件…', shortcut: 'Ctrl+O' },
      { action: 'file.open-folder', label: '打开文件夹为项目…' },
      { action: 'file.diff', label: '与另一个文件对比…', shortcut: 'Ctrl+D', when: 'file' },
      { sep: true },
      { action: 'file.refresh', label: '从磁盘重新读取', shortcut: 'Ctrl+R', when: 'shown' },
      { action: 'file.edit', label: '编辑模式', shortcut: 'Ctrl+E', when: 'canEdit', activeWhen: 'editing' },
      { sep: true },
      { action: 'file.close-file', label: '关闭当前文件（保留项目）', when: 'file' },
      { action: 'file.close-folder', label: '关闭文件夹（回欢迎页）', when: 'project' },
      { sep: true },
      { action: 'file.new-window', label: '新窗口', shortcut: 'Ctrl+Shift+N' },
    ],
  },
  {
    id: 'read',
    label: '阅读',
    items: [
      { action: 'read.narrate', label: '朗读 / 停止朗读', when: 'narrate' },
      {
        action: 'read.toggle-tree',
        label: '文件树（项目导航）',
        shortcut: 'Ctrl+B',
        when: 'project',
        activeWhen: 'tree',
      },
      { action: 'read.toc', label: '目录', shortcut: 'Ctrl+Shift+T', show: 'toc' },
      { sep: true },
      { action: 'read.toggle-fog', label: '迷雾', when: 'fog', show: 'fog' },
      { action: 'read.find', label: '在文件中查找', shortcut: 'Ctrl+F', when: 'shown', show: 'searchable' },
    ],
  },
  {
    id: 'view',
    label: '视图',
    items: [
      { kind: 'view-modes', when: 'file' },
      {
        action: 'view.file-style',
        label: '此文件的排版与显示选项…',
        shortcut: 'Ctrl+,',
        keyNeedsFile: true,
        when: 'file',
      },
      { sep: true },
      { action: 'view.fullscreen', label: '全屏', shortcut: 'F11' },
      { sep: true },
      { action: 'view.settings', label: '全局设置…', shortcut: 'Ctrl+,', keyNeedsFile: false },
    ],
  },
  {
    id: 'data',
    label: '数据',
    items: [
      { action: 'data.import', label: '导入批注 / 显示设置…' },
      { action: 'data.export', label: '导出批注…', when: 'file' },
      { sep: true, show: 'conflict' },
      { action: 'data.conflict', label: '处理批注冲突', show: 'conflict' },
    ],
  },
  {
    id: 'help',
    label: '帮助',
    items: [
      { action: 'help.check-update', label: '检查更新…' },
      { action: 'help.about', label: '关于澄页阅读器' },
      { action: 'help.voices', label: '离线语音库管理' },
    ],
  },
];

/** All menus in their order, with the items to draw. */
export function visibleMenus(context: MenuContext = {}): Menu[] {
  return MENUS.map(({ id, label, items }) => {
    // Hiding comes before expanding and trimming, because a hidden item can leave a separator at
    // an edge or next to another one. A menu itself is returned even if nothing in it remains.
    const shown = items.filter(({ show }) => !show || SHOW_CONDITIONS[show](context));
    return { id, label, items: trimEdges(shown.flatMap((entry) => itemsOf(entry, context))) };
  });
}

function itemsOf(entry: MenuDeclaration['items'][number], context: MenuContext): MenuItem[] {
  // Separators leave first, since they have no `when` to evaluate. The view modes share the gate
  // with the actions but expand to any number of items, hence the list as a result.
  if ('sep' in entry) return [{ sep: true }];
  const { ok, reason } = evaluateWhen(entry.when, context);
  if ('kind' in entry) return renderViewSegments(context.viewSegments, { ok, reason });
  const { action, label, shortcut, keyNeedsFile, activeWhen } = entry;
  // With a file open, `true === true` keeps the key on the file's style item and `false === true`
  // takes it off the global settings; without a file it is the reverse.
  const leadsHere = keyNeedsFile === undefined || keyNeedsFile === !!context.hasFile;
  return [
    {
      kind: 'action',
      action,
      label,
      ...(shortcut && leadsHere && { shortcut }),
      enabled: ok,
      ...(!ok && { reason }),
      ...(ok && activeWhen && ACTIVE_CONDITIONS[activeWhen](context) && { active: true as const }),
    },
  ];
}

/**
 * The gate is evaluated once for the whole row. A static segment stays disabled even when it
 * passes, and missing segments give no items.
 */
function renderViewSegments(segments: readonly ViewSegment[] = [], { ok, reason }: Gate): ViewModeItem[] {
  return segments.map(({ id, label, kind, active, intent }) => ({
    kind: 'view-mode',
    action: `view.mode:${id}`,
    label,
    enabled: ok && kind === 'action',
    static: kind === 'static',
    active,
    intent,
    ...(!ok && { reason }),
  }));
}

function evaluateWhen(id: keyof typeof ENABLE_CONDITIONS | undefined, context: MenuContext): Gate {
  return id ? ENABLE_CONDITIONS[id](context) : { ok: true, reason: '' };
}

/** Separators stand between items only, one at a time. */
function trimEdges(items: readonly MenuItem[]): MenuItem[] {
  // Neighbours are looked up in the untrimmed list: of separator, A, separator, separator, B,
  // separator, the first has nothing before it, the fourth follows a separator and the last has no
  // item after it, which leaves A, separator, B.
  return items.filter((item, i) => {
    if (item.kind) return true;
    return i > 0 && items[i - 1]!.kind !== undefined && items.slice(i).some(({ kind }) => kind);
  });
}

/**
 * An undefined flag fails just as `false` does.
 */
function gate(ok: boolean | undefined, reason: string): Gate {
  return ok ? { ok, reason: '' } : { ok: false, reason };
}

/**
 * `then` is already computed when this runs; a missing file merely outranks it.
 */
function withFile(context: MenuContext, then: Gate): Gate {
  const file = ENABLE_CONDITIONS.file(context);
  return file.ok ? then : file;
}

function hasFog(domain: string | null | undefined): boolean {
  return specOf(domain).options.includes('fog');
}
