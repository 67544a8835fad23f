/** Writes a PNG file of any size: a landscape of soft bands, in a hue of its own. */

import { crc32, deflateSync } from 'node:zlib';

export function makePng(width: number, height: number, hue = 0): Buffer {
  const rows = Buffer.alloc(height * (1 + width * 3));
  for (let y = 0, at = 0; y < height; y++) {
    // The row's first byte keeps the 0 from Buffer.alloc, which in PNG means that the row is
    // stored unfiltered.
    at++;
    for (let x = 0; x < width; x++) {
      const hill = 0.5 + 0.12 * Math.sin((x / width) * 9 + hue) + 0.06 * Math.sin((x / width) * 23);
      const light = y / height < hill ? 150 + (90 * y) / height : 120 - (70 * y) / height;
      for (let channel = 0; channel < 3; channel++) {
        // Light lies between 50 and 212 and the factor between 0.7 and 1, so the product fits a
        // byte; its fraction is cut off.
        rows[at++] = light * (0.85 + 0.15 * Math.cos(hue + channel * 2.1));
      }
    }
  }
  const header = Buffer.alloc(13);
  header.writeUInt32BE(width);
  header.writeUInt32BE(height, 4);
  // Eight bits a channel and colour type 2, which is RGB; the last three bytes stay 0: the
  // standard methods, no interlacing.
  header.set([8, 2], 8);
  return Buffer.concat([
    Buffer.from('\x89PNG\r\n\x1a\n', 'latin1'),
    chunk('IHDR', header),
    chunk('IDAT', deflateSync(rows, { level: 1 })),
    chunk('IEND', Buffer.alloc(0)),
  ]);
}

function chunk(type: string, content: Buffer): Buffer {
  // The checksum covers type and content, but not the length before them.
  const body = Buffer.concat([Buffer.from(type), content]);
  const frame = Buffer.alloc(8);
  frame.writeUInt32BE(content.length);
  frame.writeUInt32BE(crc32(body), 4);
  return Buffer.concat([frame.subarray(0, 4), body, frame.subarray(4)]);
}
