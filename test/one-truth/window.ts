/**
 * One window of the walk. It changes, saves and drops lines as a person would, keeps apart what it has changed, and fails when
 * the application says something else than what is true.
 */

import { statSync } from 'node:fs';
import iconv from 'iconv-lite';
import type { Page } from 'playwright-core';
import { areAllLines, type Rows } from '../../src/core/app/reading.ts';
import { normalizeQuery } from '../../src/core/text/query.ts';
import { rowsOf } from '../../src/main/table/rows.ts';
import type { ShellWindow } from '../shell/window.ts';
import type { Change, SharedFile } from './shared-file.ts';

/** What a person would type next, and where: the page chooses among the lines that can be changed. */
interface Typing {
  /** Between 0 and 1. */
  readonly place: number;
  /** In front of a line, or as a whole cell. With a line feed it is a line of its own; "" takes the line out. */
  readonly token: string;
}

interface Typed {
  /** Of the file, as it was read. */
  readonly line: number;
  readonly text: string;
  readonly encoding: string;
  /** It was read just now. */
  readonly isFirst: boolean;
}

interface Saving {
  /** The other window isn't saving at the same time. */
  readonly isAlone: boolean;
  /** When it is refused. */
  readonly givesUp: boolean;
  readonly leaves?: boolean;
}

/** What the main process serves a window. */
interface Served {
  readonly rows: Rows;
  /** How many there are, as the window believes. */
  readonly total: number;
  readonly lines: readonly number[];
  /** The lines at the top of a table that are no rows: a first row that gets words becomes one of them. */
  readonly headerDepth: number;
}

const LONGEST_MS = 10_000;

export abstract class WalkingWindow {
  protected readonly page: Page;
  protected readonly file: SharedFile;
  protected readonly changes = new Map<number, Change>();
  /** Whether the lines that it changes were the newest when it read them, and how often the file had been written by then. */
  #began = { isNewest: false, writes: 0 };

  constructor(page: Page, file: SharedFile) {
    this.page = page;
    this.file = file;
  }

  get hasWork(): boolean {
    return this.changes.size > 0;
  }

  /** Null where nothing can be changed. */
  protected abstract type(typing: Typing): Promise<Typed | null>;
  /** Null when it was saved, else the reason. */
  protected abstract store(): Promise<string | null>;
  /** The same, by the question that comes before unsaved work is left. */
  protected abstract storeToLeave(): Promise<string | null>;
  /** What the window holds of the changes. */
  protected abstract kept(): Promise<unknown>;
  abstract giveUp(): Promise<void>;

  protected inPage<Result, Arg = undefined>(
    work: (shell: ShellWindow, arg: Arg) => Result,
    arg?: Arg,
  ): Promise<Awaited<Result>> {
    const run = `(${work})(window, ${JSON.stringify(arg)})`;
    return this.page.evaluate(run) as Promise<Awaited<Result>>;
  }

  async open(): Promise<void> {
    await this.inPage((shell, path) => shell.__openByPath(path), this.file.path);
    this.file.isRead = true;
  }

  async change(typing: Typing): Promise<void> {
    const { isRead: isNewest, writes } = this.file;
    await this.closeDialogs();
    const typed = await this.type(typing);
    if (!typed) return;
    if (typed.isFirst) this.#began = { isNewest, writes };
    const bytes = (text: string) => Buffer.from(iconv.encode(text, typed.encoding)).toString('latin1');
    const before = this.changes.get(typed.line) ?? {
      was: bytes(typed.text),
      now: [bytes(typed.text)],
      moves: this.file.moves,
    };
    this.changes.set(typed.line, { ...before, now: this.typed(before.now, bytes(typing.token)) });
  }

  /** The lines after the token was typed. */
  protected abstract typed(lines: readonly string[], token: string): readonly string[];

  async save({ isAlone, givesUp, leaves = false }: Saving): Promise<void> {
    if (!this.hasWork) return;
    const before = JSON.stringify(await this.kept());
    const refusal = await (leaves ? this.storeToLeave() : this.store());
    if (refusal === null) {
      this.file.saved(this.changes);
      this.changes.clear();
      this.#began = { isNewest: true, writes: this.file.writes };
      return;
    }
    await this.closeDialogs();
    const after = JSON.stringify(await this.kept());
    if (after !== before) throw new Error(`Not saved, and lost: ${before} became ${after}`);
    const { isNewest, writes } = this.#began;
    if (isAlone && isNewest && writes === this.file.writes)
      throw new Error(`Nobody else has written, but: ${refusal}`);
    if (givesUp) await this.giveUp();
  }

  async refresh(): Promise<void> {
    this.file.isRead = (await this.pressRefresh()) || this.file.isRead;
  }

  protected pressRefresh(): Promise<boolean> {
    // Whoever edits a text is told to leave first.
    return this.inPage(async (shell) => {
      await shell.__fileChange.refresh();
      return !shell.__editMode.active;
    });
  }

  async readOtherwise(): Promise<void> {
    await this.inPage(async ({ koviReader: { encoding } }, path) => {
      const now = await encoding.info(path);
      await encoding.set(path, now.error === undefined && now.id === 'utf8' ? 'gbk' : 'utf8');
    }, this.file.path);
  }

  /** Whether the window reads the file again by itself when another program has changed it. */
  async react(mode: 'auto' | 'prompt'): Promise<void> {
    await this.inPage((shell, mode) => shell.__fileChange.setMode(mode), mode);
  }

  /** The person wants to see a file that is no such file, and is left with this one. */
  async openBroken(path: string): Promise<void> {
    if (this.hasWork) return;
    await this.inPage((shell, path) => shell.__openByPath(path), path);
    await this.closeDialogs();
  }

  /** Nothing keeps the file open once both windows have gone on. */
  async openAnother(path: string): Promise<void> {
    await this.closeDialogs();
    await this.inPage((shell, path) => shell.__openByPath(path), path);
  }

  protected async closeDialogs(): Promise<void> {
    const open = this.page.locator('dialog[open]');
    while ((await open.count()) > 0) {
      await this.page.keyboard.press('Escape');
      await this.page.waitForTimeout(20);
    }
  }

  /** Once somebody has read the newest lines, every window that has nothing of its own comes to show them. */
  async check(): Promise<void> {
    if (this.hasWork || !this.file.isRead) return;
    const deadline = Date.now() + LONGEST_MS;
    for (;;) {
      const { isRead, encoding, rows, served } = await this.inPage(async (shell, path) => {
        const { list, rows, rowsName, surface } = shell.__textView;
        const shown = Array.from({ length: 20 }, (_, i) => list.currentLine + i).filter(
          (row) => row < list.totalLines,
        );
        const reply = await shell.koviReader.bigfile.readLines(path, 0, 2000, rowsName);
        return {
          isRead: !shell.__editMode.active,
          encoding: rows?.reading.encoding ?? 'utf8',
          served: {
            rows: rows!,
            total: list.totalLines,
            lines: reply.originalLineNumbers,
            headerDepth: shell.__table.desc?.headerDepth ?? 0,
          },
          /** On the screen, and all that are served: a large file may be another one far from the top. */
          rows: [
            ...shown.map((row) => [shell.__textView.originalLineOf(row), surface.rows.lines.textOnDisk(row)]),
            ...reply.lines.map((text, row) => [reply.originalLineNumbers[row], text]),
          ],
        };
      }, this.file.path);
      const wrong = rows.find(([line, text]) => text !== this.file.textOf(line as number, encoding));
      if (!isRead) return;
      const fault = wrong ? null : this.#faultOf(served);
      if (!wrong && !fault) return;
      if (Date.now() > deadline) {
        if (fault) throw new Error(fault);
        const [line, text] = wrong!;
        throw new Error(
          `Line ${line} shows ${JSON.stringify(text)}, not ${JSON.stringify(this.file.textOf(line as number, encoding))}`,
        );
      }
      await this.page.waitForTimeout(50);
    }
  }

  /** The lines that rows like these must hold by now, in their order. Null where they may be those of before. */
  protected abstract promisedBy(served: Served): readonly number[] | null;

  /** Null when the window is served all that its rows promise. */
  #faultOf(served: Served): string | null {
    const { rows, total, lines } = served;
    if (total !== lines.length) return `${total} rows show of ${lines.length}`;
    const there = new Set(lines);
    const { appendedFrom } = this.file;
    const promised = this.promisedBy(served)?.filter(
      (line) => line < appendedFrom || areAllLines(rows) || there.has(line),
    );
    const at = promised?.findIndex((line, row) => line !== lines[row]) ?? -1;
    if (at < 0 && (!promised || promised.length === lines.length)) return null;
    const { query, sort, filters } = rows;
    const row = at < 0 ? promised!.length : at;
    return `Row ${row} of ${lines.length} is line ${lines[row]}, not ${promised![row]}, by ${JSON.stringify({ query, sort, filters })}`;
  }
}

export class TextWindow extends WalkingWindow {
  protected type(typing: Typing): Promise<Typed | null> {
    const first = [...this.changes].map(([line, { now }]) => [line, now.length] as const);
    return this.inPage(
      async (shell, { place, token, first }) => {
        const { __editMode: mode } = shell;
        const isFirst = !mode.active;
        if (isFirst && !(await mode.enter(0))) return null;
        const lines = mode.value().split('\n');
        const added = (line: number) =>
          first.reduce((sum, [each, count]) => sum + (each < line ? count - 1 : 0), 0);
        const count = lines.length - added(Number.POSITIVE_INFINITY);
        const line = Math.floor(place * count);
        const at = line + added(line);
        const now = first.find(([each]) => each === line)?.[1] ?? 1;
        if (now === 0 || lines[at]!.includes('\ufffd') || !mode.setCaret(at)) return null;
        if (token === '') {
          const field = document.querySelector<HTMLTextAreaElement>('#edit-input')!;
          const start = field.selectionStart;
          const end = start + lines.slice(at, at + now).join('\n').length + 1;
          // The last line goes with the line feed before it.
          field.setSelectionRange(end > field.value.length ? Math.max(0, start - 1) : start, end);
        }
        // A message that comes at this very moment takes the keyboard.
        if (!document.execCommand(token === '' ? 'delete' : 'insertText', false, token)) return null;
        return { line, text: lines[at]!, encoding: mode.state.encoding, isFirst };
      },
      { ...typing, first },
    );
  }

  protected typed([line = '', ...lines]: readonly string[], token: string): readonly string[] {
    if (token === '') return [];
    return token.endsWith('\n') ? [token.slice(0, -1), line, ...lines] : [token + line, ...lines];
  }

  protected store(): Promise<string | null> {
    return this.inPage(async (shell) => {
      const reply = await shell.__editMode.save();
      return !reply || reply.ok ? null : reply.error;
    });
  }

  protected async storeToLeave(): Promise<string | null> {
    await this.closeDialogs();
    const left = this.inPage((shell) => shell.__editMode.exit());
    await this.page.locator('#unsaved-save').click();
    return (await left) ? null : 'It stays in the editor';
  }

  protected kept(): Promise<unknown> {
    return this.inPage((shell) => shell.__editMode.value());
  }

  async giveUp(): Promise<void> {
    await this.closeDialogs();
    await this.inPage((shell) => shell.__editMode.exit(true));
    this.changes.clear();
  }

  async filter(text: string): Promise<void> {
    const isDone = await this.inPage(async (shell, text) => {
      if (shell.__editMode.active) return false;
      return shell.__textView.applyFilter(text).then(
        () => true,
        () => false,
      );
    }, text);
    if (isDone && text !== '') this.file.wasLookedThrough();
  }

  protected promisedBy({ rows: { reading, query } }: Served): readonly number[] {
    const { text } = normalizeQuery(query);
    return [...Array(this.file.lineCount).keys()].filter((line) =>
      this.file.textOf(line, reading.encoding)!.includes(text),
    );
  }
}

const orderOf = ({ sort, filters }: Rows) => JSON.stringify([sort, filters]);

export class TableWindow extends WalkingWindow {
  #typed = 0;
  /** How often the application had saved when a person has last sorted or filtered: saved cells don't move. */
  #savesBefore = 0;
  /** The order until then, which stays where another program has just written: the question is refused. */
  #orderBefore = '';

  override async open(): Promise<void> {
    await super.open();
    await this.inPage((shell) => shell.__setOption('schema', 'on'));
    await this.page.locator('#table-head.on').waitFor();
  }

  /** In the first column of a row that is in sight. */
  protected type(typing: Typing): Promise<Typed | null> {
    this.#typed++;
    return this.inPage(async (shell, { place, token }) => {
      const isFirst = shell.__table.unsaved.length === 0;
      const cells = [...document.querySelectorAll<HTMLElement>('#text-view .line .cell[data-col="1"]')];
      const cell = cells[Math.floor(place * cells.length)];
      const row = cell?.closest<HTMLElement>('.line')?.dataset.lineNo;
      cell?.dispatchEvent(new MouseEvent('dblclick', { bubbles: true }));
      const box = () => document.querySelector<HTMLInputElement>('#cell-editor.on #ce-input');
      // It opens once the cell stands still.
      for (let frames = 0; !box() && frames < 10; frames++) await new Promise(requestAnimationFrame);
      const field = box();
      const text = shell.__textView.originalTextOf(Number(row));
      const line = shell.__textView.originalLineOf(Number(row));
      if (!field || text === null || line === null) return null;
      field.value = token;
      field.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }));
      return { line, text, encoding: shell.__table.desc!.encoding, isFirst };
    }, typing);
  }

  protected typed([line = '']: readonly string[], token: string): readonly string[] {
    return [line.split(',').with(1, token).join(',')];
  }

  protected store(): Promise<string | null> {
    return this.inPage(async (shell) => {
      const isSaved = await shell.__table.save();
      return isSaved ? null : document.querySelector('#text-status')!.textContent;
    });
  }

  protected async storeToLeave(): Promise<string | null> {
    const refreshed = this.pressRefresh();
    await this.page.locator('#unsaved-save').click();
    await refreshed;
    return this.inPage((shell) =>
      shell.__table.unsaved.length === 0 ? null : document.querySelector('#text-status')!.textContent,
    );
  }

  protected kept(): Promise<unknown> {
    return this.inPage((shell) => shell.__table.unsaved);
  }

  async giveUp(): Promise<void> {
    const refreshed = this.refresh();
    if (this.hasWork) await this.page.locator('#unsaved-discard').click();
    await refreshed;
    this.changes.clear();
  }

  /** One change after the other, until nothing is unsaved. */
  async takeBack(): Promise<void> {
    const count = () => this.inPage((shell) => shell.__table.unsaved.length);
    for (let steps = 0; (await count()) > 0; steps++) {
      if (steps > this.#typed) throw new Error('More was changed than typed');
      await this.page.keyboard.press('Control+z');
    }
    this.changes.clear();
    // Rows that were sorted by what is taken back stay where they are, too.
    this.#savesBefore = -1;
  }

  /** Somebody presses F5 and remembers what isn't saved. */
  async hesitate(): Promise<void> {
    const before = JSON.stringify(await this.kept());
    const refreshed = this.pressRefresh();
    await this.page.locator('#unsaved-cancel').click();
    await refreshed;
    if (JSON.stringify(await this.kept()) !== before)
      throw new Error('A question that was cancelled has dropped work');
  }

  /** Only the rows with the value of a cell that is in sight. */
  async filter(place: number): Promise<void> {
    await this.#noteOrder();
    await this.inPage((_shell, place) => {
      const cells = [...document.querySelectorAll<HTMLElement>('#text-view .line .cell[data-col="1"]')];
      const cell = cells[Math.floor(place * cells.length)];
      cell?.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true, cancelable: true }));
      document.querySelector<HTMLElement>('[data-act="filter-this"]')?.click();
    }, place);
  }

  async sort(): Promise<void> {
    await this.#noteOrder();
    await this.inPage(() =>
      document.querySelector<HTMLElement>('#table-head .col-sort[data-col="1"]')?.click(),
    );
  }

  async #noteOrder(): Promise<void> {
    const rows = await this.inPage((shell) => shell.__textView.rows);
    this.#orderBefore = orderOf(rows!);
    this.#savesBefore = this.file.saves;
  }

  protected promisedBy({ rows, headerDepth }: Served): readonly number[] | null {
    if (areAllLines(rows)) return [...Array(this.file.lineCount).keys()];
    if (this.file.saves > this.#savesBefore || orderOf(rows) === this.#orderBefore) return null;
    const { path } = this.file;
    const { encoding } = rows.reading;
    const table = { path, encoding, size: statSync(path).size, delim: ',', headerDepth };
    const filters = new Map(rows.filters.map(({ col, keep }) => [col, new Set(keep)]));
    return [...rowsOf(table, { sort: rows.sort, filters })];
  }
}
