/**
 * Remembers which file a window is about to show, until its page can surely be read. A file on which a page hangs or dies is
 * thus not restored over and over: the next start only offers it.
 */
import path from 'node:path';
import type { PageId } from '../../bridge/transport.ts';
import { STORED_MAX_BYTES } from '../../core/project/stored-files.ts';
import { isRecord, parseJson } from '../../core/project/stored-json.ts';
import { writeJSONAtomic } from '../stored/json-record.ts';
import { storedFolder } from '../stored/stored-folder.ts';

const START_FILENAME = 'start.json';

/** Who goes from picture to picture writes nothing for each. */
const PASSING_MS = 250;

export interface StartMark {
  /** The file that the last run did not get to show; null after one that went well. */
  unshownFile(): Promise<string | null>;
  /** Without a page for the file of a launch, whose window is still to come. */
  begin(filePath: string, page?: PageId): void;
  /** The window of the launch is gone. Unless its page has got the file, that is no reason not to open it again. */
  endLaunch(): void;
  /** What the page has to show is on the screen. */
  end(page: PageId): void;
}

export function createStartMark(userDataDir: string): StartMark {
  const file = storedFolder(userDataDir).file(START_FILENAME, STORED_MAX_BYTES.record);
  /** In the order in which they were begun. */
  const opening = new Map<PageId | undefined, string>();
  let written: string | null = null;
  let passing: NodeJS.Timeout | undefined;

  function write(): void {
    clearTimeout(passing);
    const last = [...opening.values()].at(-1) ?? null;
    if (last === written) return;
    written = last;
    void writeJSONAtomic(path.join(userDataDir, START_FILENAME), { opening: last }, 'start');
  }

  return {
    async unshownFile() {
      const read = await file.readText();
      const parsed = read.found ? parseJson(read.content) : null;
      const before = parsed?.ok && isRecord(parsed.value) ? parsed.value.opening : null;
      written = typeof before === 'string' ? before : null;
      return written;
    },
    begin(filePath, page) {
      opening.delete(page);
      opening.set(page, filePath);
      if (page === undefined) write();
      else {
        clearTimeout(passing);
        passing = setTimeout(write, PASSING_MS).unref();
      }
    },
    endLaunch() {
      if (opening.delete(undefined)) write();
    },
    end(page) {
      const shown = opening.get(page);
      // A page that crashed with the same file never says so, and the next one has shown that.
      for (const [each, file] of opening) if (each === undefined || file === shown) opening.delete(each);
      write();
    },
  };
}
