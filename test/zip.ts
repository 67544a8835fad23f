/*
 * Builds a ZIP archive in memory. Each entry is deflated and put down as header, name and packed
 * bytes, while a record for the directory is gathered beside it. The directory follows the last
 * entry, and the end record tells its count, size and place.
 */
import { deflateRawSync } from 'node:zlib';

/** A ZIP archive; its names say nothing of their encoding. */
export function zip(entries: Readonly<Record<string, string | Buffer>>): Buffer {
  const files: Buffer[] = [];
  const directory: Buffer[] = [];
  let offset = 0;
  for (const [name, content] of Object.entries(entries)) {
    const packed = deflateRawSync(content);
    // The name is measured in bytes, not characters: "雪" counts 3.
    const sizes = [packed.length, Buffer.byteLength(content), Buffer.byteLength(name)] as const;
    const local = Buffer.alloc(30);
    local.writeUInt32LE(0x04034b50);
    local.writeUInt16LE(8, 8);
    const central = Buffer.alloc(46);
    central.writeUInt32LE(0x02014b50);
    central.writeUInt16LE(8, 10);
    for (const [header, at] of [
      [local, 18],
      [central, 20],
    ] as const) {
      header.writeUInt32LE(sizes[0], at);
      header.writeUInt32LE(sizes[1], at + 4);
      header.writeUInt16LE(sizes[2], at + 8);
    }
    // Where this entry's local header begins, so it is written before `offset` moves on.
    central.writeUInt32LE(offset, 42);
    files.push(local, Buffer.from(name), packed);
    directory.push(central, Buffer.from(name));
    offset += local.length + sizes[2] + packed.length;
  }
  const end = Buffer.alloc(22);
  end.writeUInt32LE(0x06054b50);
  const count = Object.keys(entries).length;
  end.writeUInt16LE(count, 8);
  end.writeUInt16LE(count, 10);
  end.writeUInt32LE(Buffer.concat(directory).length, 12);
  end.writeUInt32LE(offset, 16);
  return Buffer.concat([...files, ...directory, end]);
}
