/*
 * Bundles the dialogs module once with esbuild and drives it in a browser page with real keys and
 * clicks. Before each test the bundle runs again in a small page with a text, a field and a
 * button, so the module's queue of dialogs starts empty. A test opens a dialog through `ask`, acts
 * on it from outside, and only then reads its answer.
 */
import path from 'node:path';
import { build } from 'esbuild';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import { barePages } from '../../../test/browser.ts';
import type * as Dialogs from './dialogs.ts';

/**
 * Exists only in the page, as the global that the bundle sets. Test code may name it only inside
 * functions that run there.
 */
declare const dialogs: typeof Dialogs;

const pages = barePages();
let page: Page;
let source = '';

beforeAll(async () => {
  const built = await build({
    entryPoints: [path.join(import.meta.dirname, 'dialogs.ts')],
    bundle: true,
    format: 'iife',
    globalName: 'dialogs',
    write: false,
  });
  source = built.outputFiles[0]!.text;
});
afterAll(pages.close);
beforeEach(async () => {
  page = await pages.take();
  await page.goto('about:blank');
  await page.setContent(
    '<p id="text">一行可以选中的文字</p><input id="field" value="abcdef"><button id="behind">后面</button>',
  );
  await page.addStyleTag({ path: path.join(import.meta.dirname, 'dialogs.css') });
  await page.addScriptTag({ content: source });
});

/** Starts a dialog without waiting for its answer, which `answer` then gives. */
async function ask(show: () => Promise<unknown>) {
  // A bare promise would be awaited here, before any key could be pressed; wrapped in an object it
  // comes back as a handle. The function travels as source text, so it can't use variables of the
  // test around it.
  const answer = await page.evaluateHandle(
    (body) => ({ done: new Function(`return (${body})()`)() }),
    show.toString(),
  );
  await page.locator('dialog').waitFor();
  return { answer: () => answer.evaluate(({ done }) => done) };
}

describe('page dialogs', () => {
  it.each([
    ['Enter', true, '新名字'],
    ['Escape', false, null],
  ])('answers %s', async (key, confirmed, typed) => {
    const confirm = await ask(() => dialogs.showConfirm('继续吗？'));
    await page.keyboard.press(key);
    expect(await confirm.answer()).toBe(confirmed);

    const prompt = await ask(() => dialogs.showPrompt('名字', '旧名字'));
    // Replaces the old name, since the prompt opens with its whole text selected.
    await page.keyboard.type('新名字');
    await page.keyboard.press(key);
    expect(await prompt.answer()).toBe(typed);
  });

  it('keeps the focus inside and gives it back with the selection', async () => {
    await page.locator('#behind').focus();
    await page.evaluate(() => {
      const text = document.querySelector('#text')!.firstChild!;
      // Set backwards, from 6 to 2, so that the check at the end also covers the direction.
      document.getSelection()!.setBaseAndExtent(text, 6, text, 2);
    });
    const prompt = await ask(() => dialogs.showPrompt('名字'));
    const focused = () =>
      page.evaluate(() => document.activeElement?.textContent || document.activeElement?.tagName);
    const passed: unknown[] = [];
    // The controls are the input, cancel and accept, at 0 to 2. The third Tab wraps from 2 to 0,
    // and Shift+Tab gives −1, which counts from the end.
    for (const key of ['Tab', 'Tab', 'Tab', 'Shift+Tab']) {
      await page.keyboard.press(key);
      passed.push(await focused());
    }
    expect(passed).toEqual(['取消', '确定', 'INPUT', '确定']);
    await page.mouse.click(2, 2);
    await page.keyboard.press('Escape');
    expect(await prompt.answer()).toBeNull();
    const after = await page.evaluate(() => {
      const { anchorOffset, focusOffset } = document.getSelection()!;
      return [document.activeElement?.id, anchorOffset, focusOffset, document.getSelection()!.toString()];
    });
    expect(after).toEqual(['behind', 6, 2, '可以选中']);
  });

  it('gives a text field its own selection back', async () => {
    await page.locator('#field').focus();
    // Selects "bc", so the X typed later replaces just that if the selection has survived.
    await page.evaluate(() => (document.activeElement as HTMLInputElement).setSelectionRange(1, 3));
    const alert = await ask(() => dialogs.showAlert('好'));
    await page.keyboard.press('Enter');
    await alert.answer();
    await page.keyboard.type('X');
    expect(await page.locator('#field').inputValue()).toBe('aXdef');
  });

  it('shows one at a time, in order', async () => {
    const all = await ask(() =>
      Promise.all([dialogs.showConfirm('一'), dialogs.showPrompt('二', 'x'), dialogs.showAlert('三')]),
    );
    for (const text of ['一', '二', '三']) {
      // The name comes from the message. Without this wait, Enter could be pressed before the next
      // dialog is there.
      await page.getByRole('dialog', { name: text }).waitFor();
      expect(await page.locator('dialog').count()).toBe(1);
      await page.keyboard.press('Enter');
    }
    expect(await all.answer()).toEqual([true, 'x', undefined]);
  });

  it('takes no key that was not meant for it', async () => {
    // The press that opens the dialog, held down.
    await page.evaluate(() => {
      addEventListener('keydown', () => void dialogs.showConfirm('删除？'));
    });
    await page.locator('#behind').focus();
    await page.keyboard.down('Enter');
    await page.getByRole('dialog', { name: '删除？' }).waitFor();
    // A second press without a release counts as a repetition, which must not accept the dialog.
    await page.keyboard.down('Enter');
    await page.keyboard.up('Enter');
    await page.keyboard.press('Escape');
    // A key that reached the page behind would have asked again.
    await page.locator('dialog').waitFor({ state: 'detached' });

    // Keys that choose and end what an input method composes.
    await ask(() => dialogs.showPrompt('名字'));
    // Plain key presses compose nothing, so the composition is set through the DevTools protocol,
    // and anew for the second key because the first may end it.
    const session = await page.context().newCDPSession(page);
    await session.send('Input.imeSetComposition', { text: 'ming', selectionStart: 4, selectionEnd: 4 });
    await page.keyboard.press('Enter');
    await session.send('Input.imeSetComposition', { text: 'ming', selectionStart: 4, selectionEnd: 4 });
    await page.keyboard.press('Escape');
    expect(await page.locator('dialog').count()).toBe(1);
  });

  it('leaves the passage in sight that it asks about, and marked', async () => {
    const prompt = await ask(() => {
      const passage = document.createRange();
      passage.selectNodeContents(document.querySelector('#text')!);
      return dialogs.showPrompt('写下旁批：', '', { passage });
    });
    const box = async (part: string) => (await page.locator(part).boundingBox())!;
    const text = await box('#text');
    expect((await box('dialog')).y).toBeGreaterThan(text.y + text.height);
    // Ranges can't leave the page, so each is turned into the text it covers.
    const marked = () => page.evaluate(() => [...(CSS.highlights.get('passage') ?? [])].map(String));
    expect(await marked()).toEqual(['一行可以选中的文字']);
    await page.keyboard.press('Enter');
    // An accepted empty prompt answers "", not null. The mark is removed before the answer
    // resolves, hence the order of the two.
    expect([await prompt.answer(), await marked()]).toEqual(['', []]);
  });
});
