/*
 * Lays an input over the application's page and works its right-click menu: cut once, pasted
 * twice, the text must stand there double. Escape must then take the menu away.
 */
import { expect, it } from 'vitest';
import { startApp } from '../harness.ts';

it('has a menu of its own in text fields', async () => {
  const page = await (await startApp()).nextPage();
  await page.evaluate(() => {
    const field = document.createElement('input');
    field.id = 'field';
    field.style.cssText = 'position: fixed; top: 50%; left: 50%; z-index: 9';
    field.value = '雪落';
    document.body.prepend(field);
    field.select();
  });
  // The field starts out with its text selected, so the cut empties it.
  for (const command of ['剪切', '粘贴', '粘贴']) {
    await page.click('#field', { button: 'right' });
    await page.click(`.field-menu >> text=${command}`);
  }
  await expect.poll(() => page.inputValue('#field')).toBe('雪落雪落');
  await page.click('#field', { button: 'right' });
  await page.keyboard.press('Escape');
  expect(await page.locator('.field-menu').count()).toBe(0);
});
