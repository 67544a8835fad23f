/*
 * Runs `fetchPublic` against a server on this machine, where the path of a request decides the
 * answer. `web` makes that possible: it gives `web.example` the loopback address and passes this
 * one as public, which the real check would refuse. `isPublicAddress` is therefore tested apart,
 * in the last table. The tests share the server and the list `asked`, so their order matters.
 */
import { once } from 'node:events';
import { createServer, type IncomingHttpHeaders } from 'node:http';
import { type AddressInfo, connect } from 'node:net';
import { brotliCompressSync, deflateSync, gzipSync } from 'node:zlib';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { fetchPublic, type Web } from './fetch-public.ts';
import { isPublicAddress } from './public-address.ts';

/**
 * By the header that goes with them. The brotli layer of `gzip, br` lies outside, so it must come
 * off first. `X-Gzip` is small on its way and exceeds the limit of 1000 bytes only when unpacked.
 */
const PACKED: Readonly<Record<string, Buffer>> = {
  gzip: gzipSync('picture'),
  deflate: deflateSync('picture'),
  'gzip, br': brotliCompressSync(gzipSync('picture')),
  'X-Gzip': gzipSync('x'.repeat(5000)),
  br: Buffer.from('picture'),
  unheard: Buffer.from('picture'),
};

/**
 * Never emptied: the test that expects two requests has to come before the others.
 */
const asked: IncomingHttpHeaders[] = [];
const server = createServer(({ url, headers }, response) => {
  asked.push(headers);
  if (url === '/a.png') response.setHeader('content-type', 'image/png').end('picture');
  else if (url === '/large') response.end('x'.repeat(5000));
  else if (url === '/cut')
    response.writeHead(200, { 'content-length': 9 }).write('x', () => response.destroy());
  else if (url!.startsWith('/packed/')) {
    const encoding = decodeURIComponent(url!.slice('/packed/'.length));
    response.setHeader('content-encoding', encoding).end(PACKED[encoding]);
  } else if (url === '/own-name') response.end(headers.host);
  else if (url === '/other-protocol') response.writeHead(101, { connection: 'upgrade', upgrade: 'a' }).end();
  else if (url === '/none') response.writeHead(404).end();
  else response.writeHead(302, { location: decodeURIComponent(url!.slice(1)), 'set-cookie': 'a=b' }).end();
});
/**
 * Known only once the server listens, since the system picks it.
 */
let port: number;
beforeAll(async () => {
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  ({ port } = server.address() as AddressInfo);
});
afterAll(() => void server.close());

/** The server stands for the web; the other address is one of the own network. */
const web: Web = {
  addressesOf: async (host) => [{ address: host === 'web.example' ? '127.0.0.1' : '127.0.0.2', family: 4 }],
  isPublic: (address) => address === '127.0.0.1',
  env: {},
};
/**
 * The limit of 1000 bytes lies between `picture` and the 5000 bytes of the large answers.
 */
const fetch = (path: string) => fetchPublic(`http://web.example:${port}/${path}`, 1000, web);

it('brings a picture, also from where the server sends it, and tells nothing of who asks', async () => {
  const { type, bytes } = await fetch(encodeURIComponent(`http://web.example:${port}/a.png`));
  expect([type, bytes.toString()]).toEqual(['image/png', 'picture']);
  expect(asked).toHaveLength(2);
  // The redirect has set a cookie; the exact list shows that the second request doesn't bring it
  // back.
  for (const headers of asked) {
    expect(Object.keys(headers).sort()).toEqual([
      'accept',
      'accept-encoding',
      'connection',
      'host',
      'user-agent',
    ]);
  }
});

it.each(['gzip', 'deflate', 'gzip, br'])('unpacks what comes packed: %s', async (encoding) => {
  expect((await fetch(`packed/${encodeURIComponent(encoding)}`)).bytes.toString()).toBe('picture');
});

it('calls the server by its name, through a proxy too', async () => {
  // It leads every connection to the server.
  const proxy = createServer().on('connect', (_request, socket) => {
    // The address asked for is ignored: without a port in the URL it ends in 80, where the test
    // server doesn't listen.
    const server = connect(port, '127.0.0.1', () => socket.write('HTTP/1.1 200 OK\r\n\r\n'));
    server.pipe(socket).pipe(server);
  });
  proxy.listen(0, '127.0.0.1');
  await once(proxy, 'listening');
  const env = { http_proxy: `http://127.0.0.1:${(proxy.address() as AddressInfo).port}` };
  const { bytes } = await fetchPublic('http://web.example/own-name', 1000, { ...web, env });
  proxy.close();
  expect(bytes.toString()).toBe('web.example');
});

// The paths are functions because the table is built before `port` has a value. `%3F` redirects to
// `?`, which leads to the same path again until the redirects are used up. `cut` promises nine
// bytes and breaks off after one.
it.each([
  ['本地网络', () => encodeURIComponent(`http://router.example:${port}/a.png`)],
  ['不在网页服务器上', () => encodeURIComponent('file:///etc/hostname')],
  ['转到别处', () => '%3F'],
  ['HTTP 404', () => 'none'],
  ['没有给出图片', () => 'other-protocol'],
  ['图片超过', () => 'large'],
  ['图片超过', () => 'packed/X-Gzip'],
  ['无法解压', () => 'packed/br'],
  ['无法解压', () => 'packed/unheard'],
  ['aborted', () => 'cut'],
])('fails with "%s"', async (message, path) => {
  await expect(fetch(path())).rejects.toThrow(message);
});

it.each([
  [true, ['8.8.8.8', '172.32.0.1', '2606:4700::1111', '64:ff9b::808:808']],
  [false, ['0.0.0.0', '10.0.0.1', '100.64.0.1', '127.0.0.1', '169.254.169.254', '172.31.0.1', '192.168.1.1']],
  [
    false,
    ['224.0.0.1', '255.255.255.255', '::', '::1', 'fe80::1%eth0', 'fd12::1', 'ff02::1', '2002:a00:1::'],
  ],
  [false, ['::ffff:127.0.0.1', '::ffff:a00:1', '64:ff9b::a00:1', '']],
])('tells the web from the own machine and network: %s', (isPublic, addresses) => {
  // Lists the addresses judged wrongly, so that a failure names them.
  expect(addresses.filter((address) => isPublicAddress(address) !== isPublic)).toEqual([]);
});
