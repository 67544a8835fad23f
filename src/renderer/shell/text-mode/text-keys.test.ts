/*
 * Looks up each shortcut in the rows for plain text and records the commands it runs on a stub
 * page. Only the parts these rows touch are stubbed, so a row reaching further needs more here.
 */
import { expect, it } from 'vitest';
import type { Press } from '../keys/press.ts';
import { createTextKeys } from './text-keys.ts';

type Around = Parameters<typeof createTextKeys>;

const ran: string[] = [];
const page = {
  state: { file: { domain: 'text' } },
  textView: { viewMode: 'plain' },
  commands: { run: (action: string) => ran.push(action) },
} as unknown as Around[0];
const keys = createTextKeys(page, { suggestion: {} } as Around[1]).now();

it.each([
  ['Ctrl+F', 'read.find'],
  ['Ctrl+H', 'search.replace'],
  ['Ctrl+G', 'read.go-to-line'],
  ['Ctrl+E', 'file.edit'],
  ['Ctrl+Shift+E', 'search.extract'],
])('takes %s for %s, whatever Caps Lock makes of the letter', (shortcut, action) => {
  ran.length = 0;
  const letter = shortcut.at(-1)!;
  for (const key of [letter.toLowerCase(), letter]) {
    const press = { key, ctrlKey: true, shiftKey: shortcut.includes('Shift') } as Press;
    // The first row that fits and is possible wins, so this also guards the order of the rows.
    keys.find(({ meant, possible }) => meant(press) && (possible?.() ?? true))?.act(press);
  }
  expect(ran).toEqual([action, action]);
});
