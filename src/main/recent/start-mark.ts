/**
 * Remembers which file a start is about to show, until a page can be read. A file on which a page hangs or dies is thus
 * not restored over and over: the next start only offers it.
 */
import path from 'node:path';
import { STORED_MAX_BYTES } from '../../core/project/stored-files.ts';
import { isRecord, parseJson } from '../../core/project/stored-json.ts';
import { writeJSONAtomic } from '../stored/json-record.ts';
import { storedFolder } from '../stored/stored-folder.ts';

const START_FILENAME = 'start.json';

export interface StartMark {
  /** The file that the last start did not get to show; null after one that went well. */
  unshownFile(): Promise<string | null>;
  begin(filePath: string): void;
  /** The file, or what else a page has to show, is on the screen. */
  end(): void;
}

export function createStartMark(userDataDir: string): StartMark {
  const file = storedFolder(userDataDir).file(START_FILENAME, STORED_MAX_BYTES.record);
  let isSet = false;

  function write(opening: string | null): void {
    isSet = opening !== null;
    void writeJSONAtomic(path.join(userDataDir, START_FILENAME), { opening }, 'start');
  }

  return {
    async unshownFile() {
      const read = await file.readText();
      const parsed = read.found ? parseJson(read.content) : null;
      const opening = parsed?.ok && isRecord(parsed.value) ? parsed.value.opening : null;
      isSet = typeof opening === 'string';
      return isSet ? (opening as string) : null;
    },
    begin: write,
    end() {
      if (isSet) write(null);
    },
  };
}
