/** A virtual screen whose memory is a file, so that a measurement sees what a person would see, and when. */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { closeSync, mkdtempSync, openSync, readSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';

export interface Screen {
  /** For the environment variable DISPLAY. */
  readonly display: string;
  /** Red, green and blue of the pixels of a row from `x` on. */
  pixels(x: number, y: number, count: number): readonly string[];
  end(): void;
}

const BYTES_A_PIXEL = 4;
const BYTES_A_COLOUR = 12;

export async function startScreen(size: string): Promise<Screen> {
  const folder = mkdtempSync(path.join(tmpdir(), 'screen-'));
  const server = spawn('Xvfb', ['-displayfd', '3', '-fbdir', folder, '-screen', '0', `${size}x24`], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  });
  const [number] = await once(server.stdio[3]!, 'data');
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
    display: `:${String(number).trim()}`,
    pixels(x, y, count) {
      const bytes = read(start + y * rowLength + x * BYTES_A_PIXEL, count * BYTES_A_PIXEL);
      return Array.from({ length: count }, (_, i) => {
        const [blue, green, red] = bytes.subarray(i * BYTES_A_PIXEL, i * BYTES_A_PIXEL + 3);
        return Buffer.of(red!, green!, blue!).toString('hex');
      });
    },
    end() {
      closeSync(memory);
      server.kill();
      rmSync(folder, { recursive: true, force: true });
    },
  };
}
