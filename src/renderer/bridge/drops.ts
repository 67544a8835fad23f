/**
 * Gives dropped files their disk paths. The page asks for a path at once, in its `drop` listener, and the browser
 * tells it only later: so a drop is held back until the paths are there and then takes place again, with the very
 * same `File` objects.
 */
export interface Drops {
  /** "" for what isn't a dropped file or has no place on the disk. */
  pathOf(file: unknown): string;
  /** The files of a drop that is held back. */
  waiting(id: number): readonly File[];
  resolve(id: number, paths: readonly string[]): void;
}

interface HeldDrop {
  readonly event: DragEvent;
  readonly target: EventTarget;
  readonly files: readonly File[];
}

export function watchDrops(askForPaths: (id: number) => void): Drops {
  const paths = new WeakMap<object, string>();
  const held = new Map<number, HeldDrop>();
  let lastId = 0;

  addEventListener(
    'drop',
    (event) => {
      const files = [...(event.dataTransfer?.files ?? [])];
      if (!event.isTrusted || files.length === 0) return;
      // The browser would otherwise load the file in our window.
      event.preventDefault();
      event.stopImmediatePropagation();
      const id = ++lastId;
      held.set(id, { event, target: event.target ?? window, files });
      askForPaths(id);
    },
    { capture: true },
  );

  return {
    pathOf: (file) => (typeof file === 'object' && file !== null && paths.get(file)) || '',
    waiting: (id) => held.get(id)?.files ?? [],
    resolve(id, found) {
      const drop = held.get(id);
      held.delete(id);
      if (!drop) return;
      drop.files.forEach((file, i) => {
        paths.set(file, found[i] ?? '');
      });
      drop.target.dispatchEvent(repeat(drop));
    },
  };
}

function repeat({ event, files }: HeldDrop): DragEvent {
  const dataTransfer = new DataTransfer();
  for (const file of files) dataTransfer.items.add(file);
  const { clientX, clientY, screenX, screenY, ctrlKey, shiftKey, altKey, metaKey } = event;
  const place = { clientX, clientY, screenX, screenY, ctrlKey, shiftKey, altKey, metaKey };
  return new DragEvent('drop', { ...place, bubbles: true, cancelable: true, composed: true, dataTransfer });
}
