/*
 * Checks that pictures are picked by type and name, and that the current one is found among them.
 */
import { expect, it } from 'vitest';
import { imageSequence } from './sequence.ts';

it('steps through the pictures of a listing in its order, whatever the letter case of the current name', () => {
  // The folder is named like a picture, so only its type keeps it out.
  const entries = [
    { name: 'album.png', type: 'dir' },
    { name: 'b.JPG', type: 'file' },
    { name: 'notes.txt', type: 'file' },
    { name: 'a.png', type: 'file' },
  ];
  const names = ['b.JPG', 'a.png'];
  expect(imageSequence(entries, 'B.jpg')).toEqual({ names, index: 0 });
  expect(imageSequence(entries, 'notes.txt')).toEqual({ names, index: -1 });
  expect(imageSequence(entries)).toEqual({ names, index: -1 });
});
