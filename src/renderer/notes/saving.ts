/**
 * Keeps the annotations of one open book. What a person does shows at once and waits in one queue until it is stored. An
 * edit that fails stays the first in it and goes before the next, on whatever the list has become by then: nothing is lost.
 */

import type { AnnotationWriteReply } from '../../bridge/families/project.ts';
import { mayFail } from '../../core/app/faults.ts';
import type {
  AnnotationConflict,
  AnnotationRefusal,
  AnnotationReply,
} from '../../core/project/annotation-writes.ts';
import type { Annotation as StoredAnnotation } from '../../core/project/annotations.ts';
import type { ReadState } from '../../core/project/stored-json.ts';
import { applyEdit, type NoteEdit, settledOn } from './edits.ts';
import type { AnnotationStore, Stored } from './store.ts';

/** "idle": all is stored. */
export type SaveState = 'idle' | 'saving' | 'failed';

export interface SavingContext {
  readonly store: AnnotationStore;
  /** Annotations of this book from before it had a store. Asked for only when the store surely has none. */
  legacy(): readonly StoredAnnotation[];
  /** The list is another one now. */
  changed(): void;
  /** What the store found is no list to work with. */
  unreadable(state: ReadState): void;
  /** So many other folders have annotations of the book that are too many to be in the list. */
  leftOut(folders: number): void;
  /** Others changed the list between two attempts; the person has to decide. */
  conflict(conflict: AnnotationConflict): void;
  /** A mark that the person has deleted stays: somebody has written another note on it since. */
  stays(): void;
  /** What the person did can't be stored for now. */
  failed(error: string): void;
  /** Nothing that the person did waits any more: what was said about it holds no longer. */
  settled(): void;
}

interface Waiting {
  readonly edit: NoteEdit;
  readonly operationId: string;
}

/** How long a window that is left waits for what is being written. */
const LONGEST_WAIT_MS = 10_000;

/** How often an edit is sent at most when the person insists. */
const MOST_TRIES = 20;

const UNREADABLE: readonly ReadState[] = ['corrupted', 'collision', 'unsupported'];

export class SavedAnnotations {
  readonly #context: SavingContext;
  #stored: Stored = { list: [], rev: 0 };
  #queue: readonly Waiting[] = [];
  #state: SaveState = 'idle';
  /** Somebody has removed the stored list. The next change writes it again. */
  #isLost = false;
  /** The person was told. */
  #isUnreadable = false;
  #isFailureTold = false;
  /** Reads and writes go one after another. */
  #last: Promise<unknown> = Promise.resolve();

  constructor(context: SavingContext) {
    this.#context = context;
  }

  get state(): SaveState {
    return this.#state;
  }

  /** The annotations with every edit that waits. */
  get list(): readonly StoredAnnotation[] {
    return this.#queue.reduce((list, { edit }) => applyEdit(list, edit), this.#stored.list);
  }

  load(): Promise<void> {
    return this.#load();
  }

  /** Takes over what other windows have written since. */
  follow(): void {
    void this.#load({ isAsked: false });
  }

  /** `isAsked`: the person waits for an answer, also for one he has had before. */
  #load({ isAsked = true, dropsLost = false } = {}): Promise<void> {
    return this.#inTurn(async () => {
      // Without an answer the list stays as it is: the first write tells what is there.
      const reply = await this.#context.store.load().catch(mayFail);
      if (!reply) return;
      const { state, list, rev = 0, leftOut = 0 } = reply;
      const isLost = state === 'none' && !dropsLost && this.#stored.list.length > 0;
      if (isLost) this.#lose();
      // In a collision they belong to another file.
      else if (state !== 'corrupted') this.#take({ list: state === 'collision' ? [] : list, rev });
      const wasTold = this.#isUnreadable && !isAsked;
      this.#isUnreadable = UNREADABLE.includes(state);
      if (this.#isUnreadable && !wasTold) this.#context.unreadable(state);
      if (leftOut > 0 && isAsked) this.#context.leftOut(leftOut);
      const legacy = state === 'none' && !isLost ? this.#context.legacy() : [];
      if (legacy.length > 0) this.edit({ type: 'bring', annotations: legacy });
      else this.#startSending();
    });
  }

  edit(edit: NoteEdit): void {
    const settled = settledOn(this.list, edit);
    if (!settled) {
      this.#context.stays();
      return;
    }
    this.#queue = [...this.#queue, waiting(settled)];
    if (this.#isLost) this.#bringBack();
    this.#isFailureTold = false;
    this.#context.changed();
    this.#startSending();
  }

  /** Waits for what is being written, and sends once more what failed. False when that fails again. */
  async save(): Promise<boolean> {
    await this.#settled();
    if (this.#state === 'failed') {
      this.#startSending();
      await this.#settled();
    }
    return this.#state !== 'failed';
  }

  /** What waits is dropped. */
  discard(): void {
    this.#queue = [];
    this.#state = 'idle';
    this.#context.settled();
  }

  /** Takes the stored list in place of everything done since. */
  reload(): Promise<void> {
    this.discard();
    return this.#load({ dropsLost: true });
  }

  /** What the person has done and what isn't stored yet, as it reads then. */
  get unsaved(): readonly StoredAnnotation[] {
    return this.#queue.flatMap(({ edit }) => ('annotation' in edit ? [edit.annotation] : []));
  }

  /** Brings what waits into the stored list, also while others go on writing there. */
  async keep(): Promise<void> {
    await this.#settled();
    this.#startSending(MOST_TRIES);
  }

  #startSending(tries = 2): void {
    // Who sends goes on until nothing waits.
    if (this.#state === 'saving' || this.#queue.length === 0) return;
    this.#state = 'saving';
    void this.#inTurn(() => this.#send(tries));
  }

  async #send(tries: number): Promise<void> {
    while (this.#queue.length > 0) {
      let sent = this.#queue[0]!;
      let reply = await this.#attempt(sent);
      for (let left = tries; left > 1 && !reply.ok && reply.conflict; left--) {
        const { currentList: list, currentRev: rev } = reply;
        if (rev === 0 && list.length === 0 && this.#stored.list.length > 0) this.#lose();
        else this.#take({ list, rev });
        const next = this.#queue[0];
        // The person has dropped it meanwhile.
        if (!next) break;
        // On another list it may have become another edit.
        reply = await this.#attempt(next === sent ? { ...sent, operationId: retryId(sent) } : next);
        sent = next;
      }
      if (this.#queue.length === 0) break;
      const { edit } = sent;
      const instead = reply.ok || reply.conflict ? null : insteadOf(edit, reply.error);
      if (reply.ok) {
        this.#stored = { list: applyEdit(this.#stored.list, edit), rev: reply.rev };
        this.#queue = this.#queue.filter((other) => other !== sent);
      } else if (instead) {
        this.#queue = this.#queue.map((other) => (other === sent ? waiting(instead) : other));
      } else {
        this.#fail(edit, reply);
        return;
      }
    }
    this.#state = 'idle';
    this.#context.settled();
  }

  #fail(edit: NoteEdit, reply: AnnotationConflict | AnnotationRefusal): void {
    // What was kept elsewhere before is still there.
    if (this.#queue.every((other) => other.edit.type === 'bring')) {
      this.#state = 'idle';
      return;
    }
    this.#state = 'failed';
    if (reply.conflict && edit.type !== 'delete') {
      this.#context.conflict(reply);
      return;
    }
    // What failed is sent again whenever the person comes back.
    if (this.#isFailureTold) return;
    this.#isFailureTold = true;
    const error = reply.conflict ? 'conflict' : reply.error;
    const state = UNREADABLE.find((state) => error === `source-${state}`);
    if (state) this.#context.unreadable(state);
    else this.#context.failed(error);
  }

  #attempt({ edit, operationId }: Waiting): Promise<AnnotationReply> {
    return answerOf(this.#context.store.send(edit, this.#stored, operationId));
  }

  #lose(): void {
    this.#isLost = true;
    this.#stored = { ...this.#stored, rev: 0 };
    if (this.#queue.length > 0) this.#bringBack();
  }

  #bringBack(): void {
    this.#queue = [waiting({ type: 'bring', annotations: this.#stored.list }), ...this.#queue];
    this.#stored = { list: [], rev: 0 };
    this.#isLost = false;
  }

  #take(stored: Stored): void {
    const before = JSON.stringify(this.list);
    this.#stored = stored;
    this.#isLost = false;
    let list = stored.list;
    const { length } = this.#queue;
    this.#queue = this.#queue.flatMap((each) => {
      const edit = settledOn(list, each.edit);
      if (!edit) return [];
      list = applyEdit(list, edit);
      return edit === each.edit ? each : waiting(edit);
    });
    if (this.#queue.length < length) this.#context.stays();
    if (this.#queue.length === 0 && this.#state === 'failed') this.discard();
    // Drawing the marks of a long book anew takes a while, and most lists are as they were.
    if (JSON.stringify(this.list) !== before) this.#context.changed();
  }

  #inTurn<T>(job: () => Promise<T>): Promise<T> {
    const done = this.#last.then(job);
    this.#last = done.catch(mayFail);
    return done;
  }

  #settled(): Promise<unknown> {
    const longest = new Promise((resolve) => setTimeout(resolve, LONGEST_WAIT_MS));
    return Promise.race([this.#last, longest]);
  }
}

/** A write that got no answer, or that the file system refused, counts as one that failed. */
async function answerOf<Extra>(reply: Promise<AnnotationWriteReply<Extra>>): Promise<AnnotationReply<Extra>> {
  return (await reply.catch(() => false as const)) || { ok: false, error: 'write-failed' };
}

/** What can be stored in place of an edit that never can; null for one that has only failed. */
function insteadOf(edit: NoteEdit, error: string): NoteEdit | null {
  // Two windows changed one mark in the same millisecond: the other has taken the operation's id.
  if (error === 'idempotency-conflict') return edit;
  // The mark was deleted elsewhere: it comes back with what was written on it.
  if (error === 'not-found' && edit.type === 'update') return { type: 'add', annotation: edit.annotation };
  return null;
}

const waiting = (edit: NoteEdit): Waiting => ({ edit, operationId: operationId(edit) });

function operationId(edit: NoteEdit): string {
  const now = Date.now().toString(36);
  if (edit.type === 'update') return `upd_${edit.annotation.id}_${now}`;
  if (edit.type === 'delete') return `del_${edit.id}_${now}`;
  return `add-${now}-${Math.random().toString(36).slice(2, 8)}`;
}

function retryId({ edit, operationId }: Waiting): string {
  return edit.type === 'add' ? operationId : `${operationId}_retry`;
}
