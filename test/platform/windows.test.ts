/** Windows and pages from their opening to their end, in the real browser. */
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, describe, expect, it, onTestFinished } from 'vitest';
import { buildDesktopFixture, type DesktopFixture, perform } from '../fixtures/desktop.ts';
import { type App, type LaunchOptions, startApp } from '../harness.ts';
import { launchApp, startScreen } from '../launch.ts';

/** With and without a screen, further windows come by different ways. */
const displays = process.platform === 'linux' ? (['headless', 'xvfb'] as const) : (['headless'] as const);

let fixture: DesktopFixture;
beforeAll(async () => {
  fixture = await buildDesktopFixture();
});
afterAll(() => fixture.remove());

async function start(options: LaunchOptions = {}) {
  const app = await startApp({ main: fixture.main, ...options });
  const page = await app.nextPage();
  /** Another window, and its page. */
  const openWindow = async () => {
    await perform(page, 'open');
    return app.nextPage();
  };
  return { app, page, openWindow };
}

it.each(displays)('opens several windows at once beside the first (%s)', async (display) => {
  const { app, page } = await start({ display });
  await Promise.all([perform(page, 'open'), perform(page, 'open')]);
  const place = (of: Page) => of.evaluate(() => [screenX, screenY, innerWidth, innerHeight]);
  const [x, y, width, height] = await place(page);
  for (const other of [await app.nextPage(), await app.nextPage()]) {
    expect(await place(other)).toEqual([x! + 48, y! + 48, width, height]);
    const { id } = await perform<{ id: number }>(other, 'window');
    expect(other.url()).toMatch(new RegExp(`w=${id}$`));
  }
});

it.runIf(process.platform === 'linux')(
  'lets all windows end on a small screen where no desktop fits them into it',
  async () => {
    const screen = await startScreen('-screen', '0', '800x600x24');
    onTestFinished(screen.stop);
    const { page, openWindow } = await start({ env: { DISPLAY: screen.name } });
    for (const window of [page, await openWindow(), await openWindow()]) {
      const end = () => window.evaluate(() => [screenX + outerWidth, screenY + outerHeight]);
      await expect.poll(end).toEqual([792, 592]);
    }
  },
);

it('shares page storage between windows and keeps it for the next run', async () => {
  const { app, page, openWindow } = await start();
  const other = await openWindow();
  const heard = other.evaluate(
    () =>
      new Promise((resolve) => addEventListener('storage', ({ key, newValue }) => resolve([key, newValue]))),
  );
  await page.evaluate(() => localStorage.setItem('kovi-reader:mark', '第三章'));
  expect(await heard).toEqual(['kovi-reader:mark', '第三章']);

  await perform(page, 'quit').catch(() => 'the page went before the answer');
  expect(await app.ended).toBe(0);
  const next = await start({ userDataDir: app.userDataDir });
  expect(await next.page.evaluate(() => localStorage.getItem('kovi-reader:mark'))).toBe('第三章');
});

it('quits when the pages that refused at first have closed themselves', async () => {
  const { app, page, openWindow } = await start();
  for (const guarded of [page, await openWindow()]) {
    await guarded.evaluate(() => {
      let allowed = false;
      addEventListener('beforeunload', (event) => {
        if (allowed) return;
        event.preventDefault();
        setTimeout(() => {
          allowed = true;
          window.close();
        });
      });
    });
  }
  app.process.kill('SIGTERM');
  expect(await app.ended).toBe(0);
});

describe('in an application that runs', () => {
  let app: App;
  let page: Page;
  beforeAll(async () => {
    app = await launchApp({ main: fixture.main });
    page = await app.nextPage();
  });
  afterAll(() => app?.stop());
  beforeEach(() => perform(page, 'forget'));

  /** Another window, and the id of its page. */
  async function openWindow(): Promise<[Page, number]> {
    await perform(page, 'open');
    const other = await app.nextPage();
    return [other, (await perform<{ page: number }>(other, 'window')).page];
  }

  it('lets a page refuse its close, takes its last saves, and lets it close itself later', async () => {
    const [other, id] = await openWindow();
    await other.evaluate(() => {
      let allowed = false;
      addEventListener('beforeunload', (event) => {
        void window.koviReader.prefs.set({ do: 'save', value: 'x'.repeat(1_000_000) } as never);
        if (!allowed) event.preventDefault();
      });
      // After this the browser itself refuses a page's `window.close()`.
      location.hash = 'chapter';
      addEventListener('agreed', () => {
        allowed = true;
        window.close();
      });
    });
    expect(await perform(page, 'closeOther')).toBe(false);
    expect(await perform(page, 'log')).toEqual(['saved 1000000']);
    await other.evaluate(() => dispatchEvent(new Event('agreed')));
    await expect
      .poll(() => perform(page, 'log'))
      .toEqual(['saved 1000000', 'saved 1000000', `page ${id} destroyed`]);
  });

  it('reloads a page that would refuse to close, under the same id', async () => {
    const before = await perform(page, 'window');
    await page.evaluate(() => addEventListener('beforeunload', (event) => event.preventDefault()));
    const loaded = page.waitForEvent('load');
    void perform(page, 'reload').catch(() => {});
    await loaded;
    await page.waitForFunction(() => 'koviReader' in window);
    expect(await perform(page, 'window')).toEqual(before);
  });

  it('counts a crashed page as destroyed; its window can load a new one or close, and others live on', async () => {
    const [first] = await perform<number[]>(page, 'pages');
    const [crashed, id] = await openWindow();
    const driver = await crashed.context().newCDPSession(crashed);
    void driver.send('Page.crash').catch(() => {});
    await expect.poll(() => perform(page, 'log')).toEqual([`page ${id} destroyed`]);
    await perform(page, 'reloadOther');
    await expect.poll(() => perform(page, 'pages')).toEqual([first, id + 1]);
    const answerUnload = (expression: string) => driver.send('Runtime.evaluate', { expression });
    await answerUnload('onbeforeunload = (event) => event.preventDefault()');
    const refused = 'the close that a page loaded after a crash refuses';
    expect(await perform(page, 'closeOther'), refused).toBe(false);
    await answerUnload('onbeforeunload = null');
    expect(await perform(page, 'closeOther')).toBe(true);
    expect(await perform(page, 'pages')).toEqual([first]);
  });

  it('reports the states of a window', async () => {
    for (const state of ['minimized', 'maximized', 'fullscreen', 'normal']) {
      expect(await perform(page, 'state', state)).toBe(state);
    }
    const changes = ['minimized', 'maximized', 'fullscreen', 'normal'];
    expect(await perform(page, 'log')).toEqual(changes.map((state) => `state ${state}`));
  });

  it('turns links and new windows into requests', async () => {
    await page.evaluate(() => {
      document.body.innerHTML = `
      <a id="plain" href="https://example.com/a">a</a> <a id="blank" target="_blank" href="mailto:b@example.com">b</a>
      <a id="inside" href="#c">c</a> <a id="handled" href="https://example.com/d">d</a>`;
      document.getElementById('handled')!.addEventListener('click', (event) => {
        event.stopPropagation();
        event.preventDefault();
      });
    });
    for (const id of ['plain', 'blank', 'inside', 'handled']) await page.click(`#${id}`);
    await page.click('#plain', { button: 'middle' });
    await page.evaluate(() => window.open('https://example.com/e'));
    const asked = [
      'https://example.com/a',
      'mailto:b@example.com',
      'https://example.com/a',
      'https://example.com/e',
    ];
    expect(await perform(page, 'log')).toEqual(asked.map((address) => `asked for ${address}`));
    expect(page.url()).toMatch(/#c$/);
    expect(await perform(page, 'pages')).toHaveLength(1);
  });
});
