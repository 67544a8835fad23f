/** A virtual screen whose memory is a file, so that a measurement sees what a person would see, and when. */
import { closeSync, mkdtempSync, openSync, readSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { startScreen } from '../test/launch.ts';

export interface WatchedScreen {
  /** For the environment variable DISPLAY. */
  readonly name: string;
  /** Red, green and blue of the pixels of a row from `x` on. */
  pixels(x: number, y: number, count: number): readonly string[];
  stop(): void;
}

const BYTES_A_PIXEL = 4;
const BYTES_A_COLOUR = 12;

export async function watchScreen(): Promise<WatchedScreen> {
  const folder = mkdtempSync(path.join(tmpdir(), 'screen-'));
  const screen = await startScreen('-fbdir', folder);
  const memory = openSync(path.join(folder, 'Xvfb_screen0'), 'r');
  const read = (from: number, length: number) => {
    const bytes = Buffer.alloc(length);
    readSync(memory, bytes, 0, length, from);
    return bytes;
  };
  // The header of an X window dump: 32-bit numbers, of which these three say where the pixels begin and how long a row is.
  const header = read(0, 100);
  const field = (index: number) => header.readUInt32BE(index * 4);
  const start = field(0) + field(19) * BYTES_A_COLOUR;
  const rowLength = field(12);
  return {
    name: screen.name,
    pixels(x, y, count) {
      const bytes = read(start + y * rowLength + x * BYTES_A_PIXEL, count * BYTES_A_PIXEL);
      return Array.from({ length: count }, (_, i) => {
        const [blue, green, red] = bytes.subarray(i * BYTES_A_PIXEL, i * BYTES_A_PIXEL + 3);
        return Buffer.of(red!, green!, blue!).toString('hex');
      });
    },
    stop() {
      closeSync(memory);
      screen.stop();
      rmSync(folder, { recursive: true, force: true });
    },
  };
}
