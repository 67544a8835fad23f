/** One of the files of reading state that keep something for each file of a folder under its key. */

import type { StoredMap } from '../../core/project/stored-json.ts';
import type { FileRead } from '../stored/io.ts';
import { KnownContent } from '../stored/known-content.ts';
import type { StoreFrame } from './frame.ts';
import { type MapForm, MapText } from './map-text.ts';

export interface MapKind extends MapForm {
  readonly file: string;
  readonly maxBytes: number;
  /** Reads a file in any form but the written one. Leaves out what is not valid. */
  parse(text: string): { readonly map: StoredMap; readonly version: number; readonly state: string };
}

interface Content {
  readonly text: MapText;
  /** The format's, as the file names it. */
  readonly version: number;
  /** It is never written over. */
  readonly isDamaged: boolean;
}

export interface MapFile {
  /** Undefined where nothing is kept under the key, and for every key of a damaged file. */
  get(key: string): Promise<unknown>;
  /**
   * `next` answers from what is kept under the key what is to be kept there, and undefined to remove it. False when the file is
   * damaged or the write failed.
   */
  change(key: string, next: (kept: unknown) => unknown): Promise<'written' | 'unchanged' | false>;
}

export function mapFile(frame: StoreFrame, kind: MapKind): MapFile {
  const { version } = kind;
  const file = frame.state.file(kind.file, kind.maxBytes);

  async function contentOf(read: FileRead<Buffer>): Promise<Content> {
    if (!read.found) return { text: await MapText.of(kind, {}), version, isDamaged: read.failure !== null };
    const text = await MapText.read(kind, read.content);
    if (text) return { text, version, isDamaged: false };
    const parsed = kind.parse(read.content.toString());
    return {
      text: await MapText.of(kind, parsed.map),
      version: parsed.version,
      isDamaged: parsed.state === 'corrupted',
    };
  }
  const known = new KnownContent(file, contentOf);

  return {
    get: async (key) => (await known.read()).text.get(key),
    change(key, next) {
      /** A change is decided twice, mostly on the same text. */
      let decided: { readonly from: MapText; readonly to: MapText } | null = null;
      return frame.changeState<'written' | 'unchanged'>(kind.file, file, async () => {
        const { text, isDamaged, version: found } = await known.read();
        if (isDamaged) throw new Error(`${kind.file} 已损坏，拒绝覆写以保留原始数据`);
        if (decided?.from !== text) decided = { from: text, to: text.with(key, next(text.get(key))) };
        const { to } = decided;
        if (to === text) return { reply: 'unchanged' };
        return {
          reply: 'written',
          content: to.pieces(),
          keepOld: found > version,
          onWritten: (stamp) => known.written(stamp, { text: to, version, isDamaged: false }),
        };
      });
    },
  };
}
