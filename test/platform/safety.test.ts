/** What must not happen: a way in for others, a browser without its application, an application without its browser. */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { buildDesktopFixture, type DesktopFixture, perform } from '../fixtures/desktop.ts';
import { startApp } from '../harness.ts';
import { openPorts, processesOf } from './processes.ts';

let fixture: DesktopFixture;
beforeAll(async () => {
  fixture = await buildDesktopFixture();
});
afterAll(() => fixture.remove());

it('loads no foreign document, neither in the window nor in a frame', async () => {
  // Every request that reaches the foreign server leaves its path here, so an empty list proves
  // that none did.
  const visits: string[] = [];
  const foreign = createServer((request, response) => {
    visits.push(request.url!);
    response.setHeader('content-type', 'text/html').end('<title>foreign</title>');
  }).listen(0, '127.0.0.1');
  // The port is chosen by the system and known only once the server listens.
  await once(foreign, 'listening');
  const address = `http://127.0.0.1:${(foreign.address() as AddressInfo).port}`;

  const app = await startApp({ main: fixture.main });
  const page = await app.nextPage();
  // Frame and window are tried in one script, before the page could be replaced by the second
  // attempt.
  await page.evaluate((address) => {
    const frame = document.createElement('iframe');
    frame.src = `${address}/frame`;
    document.body.append(frame);
    location.href = `${address}/window`;
  }, address);
  // It runs in the same page after both attempts, so it also needs that page to be still alive.
  const refused = await page.evaluate((address) => fetch(`${address}/fetch`).catch(() => 'refused'), address);
  foreign.close();
  expect({ visits, refused }).toEqual({ visits: [], refused: 'refused' });
  // The window still shows the application's own document, with its object in place.
  expect(await page.evaluate(() => [origin, typeof window.koviReader])).toEqual([
    'https://kovi-reader.localhost',
    'object',
  ]);
});

it('hears no document but ours', async () => {
  const app = await startApp({ main: fixture.main });
  const page = await app.nextPage();
  await perform(page, 'open');
  const other = await app.nextPage();
  // In itself a proper request: were it heard, the value would be saved and turn up in the log.
  const request = { is: 'request', id: 1, channel: 'prefs:set', args: [{ do: 'save', value: 'foreign' }] };
  // Encoded twice: the inner step makes the message, the outer one a string literal for the
  // script. The comma that join puts between the two calls makes them one expression.
  const says = [{ is: 'hello', focused: true }, request].map(
    (message) => `__koviSend(${JSON.stringify(`.p${JSON.stringify(message)}`)})`,
  );
  const driver = await other.context().newCDPSession(other);
  const url = `data:text/html,<title>foreign</title><script>${encodeURIComponent(says.join())}</script>`;
  // The driver navigates, because the window itself refuses to leave for a foreign document.
  await driver.send('Page.navigate', { url });
  await expect.poll(() => other.title()).toBe('foreign');
  // The first window is asked, as the other no longer holds a page of the application.
  expect(await perform(page, 'log')).toEqual([]);
});

it('goes on for the other windows when a page sends nonsense', async () => {
  const app = await startApp({ main: fixture.main });
  const page = await app.nextPage();
  await perform(page, 'open');
  const other = await app.nextPage();
  const driver = await other.context().newCDPSession(other);
  // The page's own way to speak is hidden from its scripts; another one under the same name leads to the same place.
  await driver.send('Runtime.enable');
  await driver.send('Runtime.addBinding', { name: '__koviSend' });
  // A message that breaks off after its first brace, so that parsing it throws.
  await other.evaluate(() =>
    (globalThis as unknown as Record<string, (text: string) => void>).__koviSend!('.p{'),
  );
  await expect.poll(app.output).toContain('[page] SyntaxError');
  // Both windows are still known, the one that sent the nonsense included.
  expect(await perform(page, 'pages')).toHaveLength(2);
});

describe.runIf(process.platform === 'linux')('processes', () => {
  it('open no port in an ordinary run', async () => {
    const app = await startApp({ main: fixture.main, testDoor: false });
    // No page is asked for in this run; the output tells when the window is up.
    await expect.poll(app.output).toContain('first frame');
    const processes = processesOf(app.userDataDir);
    // Guards the next line: an empty list of processes would have no open ports either.
    expect(processes.length).toBeGreaterThan(1);
    expect(openPorts(processes)).toBe(0);
  });

  it('all end when the main process is killed, and the next run starts at once', async () => {
    const app = await startApp({ main: fixture.main });
    await app.nextPage();
    // This signal cannot be caught, so the main process has no chance to end the browser, which
    // must go by itself.
    app.process.kill('SIGKILL');
    await app.ended;
    // On the same folder and without waiting for the old browser to be gone, which may still hold
    // it.
    const next = await startApp({ main: fixture.main, userDataDir: app.userDataDir });
    await next.nextPage();
    await next.stop();
    // Both runs name this folder on their command lines, so the list is empty once the processes
    // of both have ended.
    await expect.poll(() => processesOf(app.userDataDir)).toEqual([]);
  });

  it('end with a message when the browser dies', async () => {
    const app = await startApp({ main: fixture.main });
    await app.nextPage();
    // Everything but the main process is killed, which has to notice the loss and end with code 1
    // instead of staying without a window.
    for (const pid of processesOf(app.userDataDir)) if (pid !== app.process.pid) process.kill(pid, 'SIGKILL');
    expect(await app.ended).toBe(1);
    expect(app.output()).toContain('浏览器意外退出');
  });
});
