/*
 * Feeds made-up versions to the registry and reads its verdicts and subscribers. Windows are plain
 * numbers here, since the registry uses them just as members of a set. The path `__proto__` would
 * go astray as a key of an ordinary object, so the tests cover that too.
 */
import { describe, expect, it } from 'vitest';
import { FileWatchRegistry } from './file-watch.ts';

const [one, two] = [1, 2];
const at = (modified: number, size = 10) => ({ device: 1n, inode: 1n, modified: BigInt(modified), size });

describe('FileWatchRegistry', () => {
  // The default applies to a missing argument alone; an explicit null subscribes without a
  // baseline.
  function watched(version: ReturnType<typeof at> | null = at(1)) {
    const registry = new FileWatchRegistry<number>();
    registry.subscribe('__proto__', one, version);
    return registry;
  }
  const verdicts = (registry: FileWatchRegistry<number>, ...versions: (ReturnType<typeof at> | null)[]) =>
    versions.map((version) => registry.feed('__proto__', version).verdict);

  // The first null is `gone` and clears the version, so the second has nothing to compare with and
  // is `baseline`. The `gone` flag outlasts it, which makes the returning file `changed`.
  it('tells each change once, and the return of a file that was gone', () => {
    expect(verdicts(watched(), at(1), at(2), at(2), at(2, 5), null, null, at(2, 5), at(2, 5))).toEqual([
      ...['unchanged', 'changed', 'unchanged', 'changed', 'gone', 'baseline', 'changed', 'unchanged'],
    ]);
    expect(verdicts(watched(null), at(1), at(1))).toEqual(['baseline', 'unchanged']);
  });

  // Subscribing fills the empty version with `at(3)` but leaves the `gone` flag set. By versions
  // alone the feed would be `unchanged`, and window one would never hear of the return.
  it('tells of a return although another window has opened the file since', () => {
    const registry = watched();
    registry.feed('__proto__', null);
    registry.subscribe('__proto__', two, at(3));
    expect(registry.feed('__proto__', at(3))).toEqual({ verdict: 'changed', subscribers: [one, two] });
  });

  // The baseline stays `at(1)`, so feeding `at(2)` is news even to the window that subscribed with
  // that version.
  it('keeps the baseline of the first window for the second', () => {
    const registry = watched();
    registry.subscribe('__proto__', two, at(2));
    expect(registry.feed('__proto__', at(2)).subscribers).toEqual([one, two]);
  });

  // Rebasing a path that nobody watches adds no entry, as `paths()` shows.
  it('says nothing of what the application wrote itself', () => {
    const registry = watched();
    registry.rebase('__proto__', at(9));
    registry.rebase('unknown', at(9));
    expect(verdicts(registry, at(9))).toEqual(['unchanged']);
    expect(registry.paths()).toEqual(['__proto__']);
  });

  // An entry lasts as long as its set of subscribers has a member; feeding a path without one is
  // `unchanged` and creates nothing.
  it('forgets a file with its last window', () => {
    const registry = watched();
    registry.subscribe('__proto__', two);
    registry.subscribe('b.txt', two);
    registry.unsubscribe(two);
    expect(registry.feed('__proto__', at(2)).subscribers).toEqual([one]);
    registry.unsubscribe(one, '__proto__');
    expect(registry.size).toBe(0);
    expect(verdicts(registry, at(5))).toEqual(['unchanged']);
  });
});
