/*
 * Builds a folder of real files and links, then asks for pictures the way a page does:
 * `localPictureAddress` makes the address and `answerLocalPicture` reads it. Refusals are checked
 * as null.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, expect, it } from 'vitest';
import { hasLinks } from '../../bigfile/test-system.ts';
import { localPictureAddress } from '../../parsers/markdown/pictures.ts';
import { answerLocalPicture } from './local-pictures.ts';

const folder = mkdtempSync(path.join(tmpdir(), 'pictures-'));
afterAll(() => rmSync(folder, { recursive: true }));

it.runIf(hasLinks)(
  'reads pictures in the folder of the document, and nothing that only looks like one',
  async () => {
    const docs = path.join(folder, 'docs');
    // A folder with the name of a picture: its type is accepted, and only reading it fails.
    mkdirSync(path.join(docs, '图 片/folder.png'), { recursive: true });
    writeFileSync(path.join(docs, '图 片/a.svg'), '<svg/>');
    writeFileSync(path.join(docs, 'notes.txt'), 'private');
    writeFileSync(path.join(folder, 'outside.png'), 'private');
    // Both links have names of pictures within `docs`. The first leads out of the folder, the
    // second to a file of another type, so both are refused by their targets.
    symlinkSync(path.join(folder, 'outside.png'), path.join(docs, 'out.png'));
    symlinkSync(path.join(docs, 'notes.txt'), path.join(docs, 'notes.png'));
    // Document and picture are both resolved through this link, so the picture still counts as
    // inside.
    symlinkSync(docs, path.join(folder, 'linked'));

    const ask = async (document: string, source: string) => {
      // The host is just there to make a full URL; the answer depends on the query alone.
      const address = new URL(localPictureAddress(document, source), 'https://kovi-reader.localhost');
      const picture = await answerLocalPicture(address);
      return picture && `${picture.contentType} ${Buffer.from(picture.body)}`;
    };
    const readme = path.join(docs, 'README.md');
    expect(await ask(readme, '%E5%9B%BE%20%E7%89%87/a.svg')).toBe('image/svg+xml <svg/>');
    expect(await ask(path.join(folder, 'linked/README.md'), '图 片/a.svg')).toBe('image/svg+xml <svg/>');
    for (const source of [
      'out.png',
      'notes.png',
      '../outside.png',
      'notes.txt',
      '图 片/folder.png',
      'missing.png',
    ]) {
      expect(await ask(readme, source), source).toBeNull();
    }
    // A relative document gives no folder to compare with.
    expect(await ask('README.md', '图 片/a.svg')).toBeNull();
    expect(await answerLocalPicture(new URL('https://kovi-reader.localhost/markdown-picture'))).toBeNull();
  },
);
