import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { startApp } from '../harness.ts';
import { settled } from '../shell/window.ts';

it('leaves nothing on the screen of editing that was left before the disk had answered', async () => {
  const app = await startApp();
  const file = path.join(app.userDataDir, 'a.txt');
  writeFileSync(file, 'one\ntwo\n');
  const page = await app.nextPage();
  await page.evaluate((file) => window.koviReader.window.open({ kind: 'file', path: file }), file);
  const reader = await app.nextPage();
  await settled(reader);
  // What edits is there from now on.
  await reader.keyboard.press('Control+e');
  await reader.locator('#edit-input:focus:read-write').waitFor();
  await reader.keyboard.press('Escape');
  await reader.locator('#edit-view').waitFor({ state: 'hidden' });
  await settled(reader);
  app.process.kill('SIGSTOP');
  try {
    await reader.keyboard.press('Control+e');
    await reader.keyboard.press('Escape');
    await reader.waitForTimeout(600);
    expect(await reader.locator('#edit-view').isVisible()).toBe(false);
  } finally {
    app.process.kill('SIGCONT');
  }
});
