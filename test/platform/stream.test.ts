/** What passes between a page and the main process, in the real browser. */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { buildDesktopFixture, type DesktopFixture, perform } from '../fixtures/desktop.ts';
import { type App, launchApp } from '../launch.ts';

let fixture: DesktopFixture;
let app: App;
let page: Page;
let folder: string;

beforeAll(async () => {
  // The blank and the Chinese letters go into the path of each file below, so that the tests cover
  // more than plain names.
  folder = mkdtempSync(path.join(os.tmpdir(), 'kovi 资料 '));
  fixture = await buildDesktopFixture();
  app = await launchApp({ main: fixture.main });
  page = await app.nextPage();
});
afterAll(async () => {
  // If the preparation broke off, application or fixture may be undefined; the folder is there
  // from the first step on.
  await app?.stop();
  fixture?.remove();
  rmSync(folder, { recursive: true, force: true });
});

it('gives the page one object, with the facts of the run', async () => {
  const seen = await page.evaluate(() => {
    const { platform, channel, appVersion, testMode } = window.koviReader;
    // Any further name with kovi in it, such as an enumerable __koviSend, would show up here.
    const names = Object.keys(window).filter((name) => /kovi/i.test(name));
    return { names, platform, channel, appVersion, testMode };
  });
  // The version holds a quotation mark, an angle bracket and an ampersand: text that would do harm
  // if it were put into a page or script as it is.
  const facts = { platform: process.platform, channel: 'dev', appVersion: '1 "<&', testMode: true };
  expect(seen).toEqual({ names: ['koviReader'], ...facts });
});

it('has the answer to its first question, and then what was pushed before it listened', async () => {
  const atStart = () => page.evaluate(() => Reflect.get(window, 'atStart'));
  const answer = { theme: 'a "quoted" & <marked> 纸' };
  // The answer has quotes, markup and Chinese letters in it, and the two pushes must come in their
  // order.
  expect(await atStart()).toEqual({ answer, answeredAhead: true, heard: [1, 2] });
  // Good once: what it asks now may have changed.
  expect(await page.evaluate(() => window.koviReader.prefs.load())).toBe('asked');
});

it('delivers pushes and replies in the order sent', async () => {
  const seen = await page.evaluate(async () => {
    const seen: unknown[] = [];
    // The listener is set before the request goes out, so that no push is missed; the last one,
    // 'after', ends the wait.
    const ended = new Promise<void>((resolve) => {
      window.koviReader.on('file:changed', (payload: unknown) => {
        // Of a text the first five letters are enough to know it by; numbers stay as they are.
        seen.push(typeof payload === 'string' ? payload.slice(0, 5) : payload);
        if (payload === 'after') resolve();
      });
    });
    // The reply enters the list at the moment the page gets it, and so shows its place among the
    // pushes.
    seen.push(await window.koviReader.prefs.set({ do: 'count', value: 'reply' } as never));
    await ended;
    return seen;
  });
  // A long text first, then the numbers 0 to 49: a big message must not be overtaken by small
  // ones, nor the reply by the push sent after it.
  expect(seen).toEqual(['longl', ...Array(50).keys(), 'reply', 'after']);
});

it('keeps absent, null and bytes apart, both ways', async () => {
  const kept = await page.evaluate(async () => {
    const echo = (value: unknown) => window.koviReader.prefs.set({ do: 'echo', value } as never) as unknown;
    // Numbers beyond 255 wrap round in a byte: i = 37 gives 259, stored as 3. All 256 values occur
    // this way, also those that are no valid text.
    const bytes = new Uint8Array(300_000).map((_, i) => i * 7);
    const [absent, none, sent, buffer] = (await echo([undefined, null, bytes, bytes.buffer])) as unknown[];
    // The comparison is made in the page, so that only small facts travel on to the test. A buffer
    // of the wrong type gives false instead of its length.
    return {
      absent: absent === undefined,
      none: none === null,
      bytes: sent instanceof Uint8Array && sent.every((byte, i) => byte === bytes[i]),
      buffer: buffer instanceof ArrayBuffer && buffer.byteLength,
      nothing: (await echo(undefined)) === undefined,
    };
  });
  expect(kept).toEqual({ absent: true, none: true, bytes: true, buffer: 300_000, nothing: true });
});

it('carries a text of 30 MB each way', async () => {
  // The piece has 16 units, or 22 bytes in UTF-8; 1,400,000 of them make 30.8 MB. Quotes,
  // backslash and line break need escaping in JSON.
  const same = await page.evaluate(async () => {
    // 𠮷 takes two units: a piece may end between them.
    const text = '日志 entry "\\" 𠮷\n'.repeat(1_400_000);
    return ((await window.koviReader.prefs.set({ do: 'echo', value: text } as never)) as unknown) === text;
  });
  expect(same).toBe(true);
});

it('takes a text in slices for one, also when it is empty', async () => {
  // The empty text must stay an entry of its own and not vanish from the list.
  const texts = ['', 'a'];
  const answer = page.evaluate(
    (value) => window.koviReader.prefs.set({ do: 'inSlices', value } as never) as unknown,
    texts,
  );
  expect(await answer).toEqual(texts);
});

it('fails a request with the message of its handler', async () => {
  await expect(perform(page, 'fail')).rejects.toThrow('没有做成');
});

it('hands over a file of 100 MB as a File', async () => {
  const file = path.join(folder, '大 文件.bin');
  // All bytes are 0 except the last, which is 1. So the last two tell whether the file arrives
  // with its true end.
  writeFileSync(file, new Uint8Array(100_000_000).fill(1, 99_999_999));
  const seen = await page.evaluate(async (value) => {
    const { file } = (await window.koviReader.prefs.set({ do: 'file', value } as never)) as unknown as {
      file: File;
    };
    // Reads two bytes from the end, without taking the 100 MB into memory.
    const end = new Uint8Array(await file.slice(-2).arrayBuffer());
    return { name: file.name, size: file.size, end: [...end] };
  }, file);
  expect(seen).toEqual({ name: '大 文件.bin', size: 100_000_000, end: [0, 1] });
});

it('knows the paths of dropped files and folders when the page hears of the drop', async () => {
  const files = ['a b.txt', '日志 第一天'].map((name) => path.join(folder, name));
  writeFileSync(files[0]!, 'content');
  mkdirSync(files[1]!);
  // Not awaited yet: the promise settles with the drop, which is made further below.
  const drop = page.evaluate(
    () =>
      new Promise((resolve) => {
        // Without this the browser does not allow a drop here, and the event would never come.
        addEventListener('dragover', (event) => event.preventDefault());
        addEventListener('drop', async ({ dataTransfer, clientX, target }) => {
          const dropped = [...dataTransfer!.files];
          // The paths are asked for within the event, before anything is awaited.
          const paths = dropped.map((file) => window.koviReader.pathForFile(file));
          resolve({
            paths,
            clientX,
            onPage: target === document.documentElement,
            text: await dropped[0]!.text(),
          });
        });
      }),
  );
  // A script in the page cannot make a drop with real files; the browser's debugging protocol can.
  const driver = await page.context().newCDPSession(page);
  // The browser expects the steps of a drag in this order.
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    await driver.send('Input.dispatchDragEvent', {
      type,
      x: 40,
      y: 300,
      data: { items: [], files, dragOperationsMask: 1 },
    });
  }
  expect(await drop).toEqual({ paths: files, clientX: 40, onPage: true, text: 'content' });
  // A file that the page has made itself has no path, even if it bears the name of a dropped one.
  expect(await page.evaluate(() => window.koviReader.pathForFile(new File([], 'a b.txt')))).toBe('');
});

it('gives the page a real port whose samples survive, until it loads again', async () => {
  const answer = await page.evaluate(
    () =>
      new Promise((resolve) => {
        addEventListener('message', ({ data, ports: [port] }) => {
          // Setting onmessage also starts the port; what arrived before would have waited for it.
          port!.onmessage = ({ data: { samples } }) => {
            resolve({ relayed: data, floats: samples instanceof Float32Array, samples: [...samples] });
          };
          // The other side answers with half of each sample: 1 and -0.5 become 0.5 and -0.25,
          // which floats hold exactly.
          port!.postMessage(new Float32Array([1, -0.5]));
        });
        // Asked for last, when the listener for the port is in place.
        void window.koviReader.voices.requestTtsPort();
      }),
  );
  expect(answer).toEqual({ relayed: { __koviTtsPort: true }, floats: true, samples: [0.5, -0.25] });
  // The reload takes away the page's end of the port, and the log shows that the main process has
  // noticed.
  await page.reload();
  await page.waitForFunction(() => 'koviReader' in window);
  expect(await perform(page, 'log')).toContain('port closed');
});

it('serves pictures of the main process to the page that asks', async () => {
  // It settles either way, with the width of the picture or with 'refused', so a refusal does not
  // leave the test waiting.
  const load = (address: string) =>
    page.evaluate(
      (src) =>
        new Promise((resolve) => {
          const picture = new Image();
          picture.onload = () => resolve(picture.width);
          picture.onerror = () => resolve('refused');
          picture.src = src;
        }),
      address,
    );
  expect(await load('/local/a.svg')).toBe(1);
  expect(await load('/local/b.svg')).toBe('refused');
});
