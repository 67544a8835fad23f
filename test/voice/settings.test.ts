/** The way to a voice, for a person who has none yet. */
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { registerInstalled } from '../../src/main/voice/voice-store.ts';
import { removeFolder, startApp } from '../harness.ts';
import { makeTinyVoice, TINY_PACKAGE } from './tiny-voice.ts';

it('leads from the button to the voices, tells how a download goes, and offers what is installed', async () => {
  // A folder of its own and no shared application, since `appWithVoice` would install a voice
  // before the test begins.
  const userDataDir = mkdtempSync(path.join(tmpdir(), 'kovi-voices-'));
  // Registered before anything else can fail, so the folder goes away even if the start of the
  // application does not succeed.
  onTestFinished(() => removeFolder(userDataDir));
  const file = path.join(userDataDir, 'text.txt');
  writeFileSync(file, '这是一句话。');
  // Node loads this module ahead of the application's own code, so it is in place before the first
  // download. `--import` accepts it as a file URL.
  const network = new URL('broken-network.mjs', import.meta.url);
  const app = await startApp({ args: [file], userDataDir, env: { NODE_OPTIONS: `--import ${network}` } });
  const page = await app.nextPage();
  await page.locator('.line').first().waitFor();

  await page.mouse.move(600, 10);
  await page.click('#btn-narrate');
  const voice = page.locator('.voice-item');
  await expect.poll(() => voice.locator('.voice-meta').innerText()).toContain('334 MB · 下载后离线使用');
  await voice.getByText('下载', { exact: true }).click();
  // One digit from 1 to 9: neither 0% nor 10% will do, so the progress must be seen early in the
  // download.
  await expect.poll(() => voice.locator('.voice-prog').innerText()).toMatch(/^[1-9]%$/);
  expect(await voice.locator('.voice-get').isDisabled()).toBe(true);
  await expect
    .poll(() => voice.locator('.voice-error').innerText())
    .toContain('失败：网络连接中断，请检查网络');
  // The button was disabled during the download and must come back after the failure, or there
  // would be no second try.
  expect(await voice.locator('.voice-get').isEnabled()).toBe(true);
  // Who has closed the settings meanwhile hears of it as well.
  expect(await page.textContent('#narration-current')).toContain('没有下载成功');

  const choose = page.locator('.lvl2-item').first();
  await choose.click();
  expect(await page.innerText('#narration-set-speaker')).toContain('请先下载语音包');
  makeTinyVoice(path.join(userDataDir, 'voices/tiny'));
  // This runs in the test's process and not in the application, so the settings are opened anew
  // below to show the voice.
  await registerInstalled(path.join(userDataDir, 'voices'), TINY_PACKAGE, new Date());
  await choose.click();
  await expect.poll(() => page.inputValue('#narration-set-speaker')).toBe('50');
  await page.selectOption('#narration-set-speaker', '47');
  await page.selectOption('#narration-set-speed', '1.25');
  await expect.poll(() => page.textContent('#narration-meta')).toBe('晓晓 · 1.25×');
  const prefs = await page.evaluate(() => window.koviReader.prefs.load());
  // The values of the lists are texts, "47" and "1.25", but they are kept as numbers.
  expect(prefs).toMatchObject({ narrationSid: 47, narrationSpeed: 1.25 });
});
