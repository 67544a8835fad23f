/**
 * Fetches what a stranger's file names on the web, for a person who has asked for it. Only public addresses are reached: the
 * very address that was checked, also behind a redirect and through a proxy. Nothing goes along that tells who asks, or why.
 */

import { lookup } from 'node:dns/promises';
import { once } from 'node:events';
import http, { type ClientRequest, type IncomingMessage, type RequestOptions } from 'node:http';
import https from 'node:https';
import { isIP, type Socket } from 'node:net';
import { connect as secure } from 'node:tls';
import { promisify } from 'node:util';
import { brotliDecompress, unzip, type ZlibOptions } from 'node:zlib';
import { mayFail } from '../../core/app/faults.ts';
import { isPublicAddress } from './public-address.ts';

export interface FetchedFile {
  readonly type: string;
  readonly bytes: Buffer;
}

/** Where names are looked up and what the system says of proxies; a test brings its own. */
export interface Web {
  readonly addressesOf: (host: string) => Promise<readonly { address: string; family: number }[]>;
  readonly isPublic: (address: string) => boolean;
  readonly env: Readonly<Record<string, string | undefined>>;
}

const WEB: Web = {
  addressesOf: (host) => lookup(host, { all: true }),
  isPublic: isPublicAddress,
  env: process.env,
};

const MOST_REDIRECTS = 5;
/** Without a byte. */
const SILENT_MS = 20_000;
const LONGEST_MS = 120_000;
const SILENT = '图片所在的服务器没有响应';
const NOT_UNPACKED = '服务器发来的图片无法解压';

/** Some servers pack what nobody wants packed. */
const UNPACKERS = new Map<string, (bytes: Buffer, limit: ZlibOptions) => Promise<Buffer>>([
  ['gzip', promisify(unzip)],
  ['x-gzip', promisify(unzip)],
  ['deflate', promisify(unzip)],
  ['br', promisify(brotliDecompress)],
]);

/** Servers refuse who doesn't say what he is; this says nothing. */
const HEADERS = { 'user-agent': 'Mozilla/5.0', accept: 'image/*', 'accept-encoding': 'identity' };

/** Fails with a sentence to show. */
export async function fetchPublic(address: string, mostBytes: number, web = WEB): Promise<FetchedFile> {
  const signal = AbortSignal.timeout(LONGEST_MS);
  let url = new URL(address);
  for (let redirects = 0; redirects <= MOST_REDIRECTS; redirects++) {
    const response = await ask(url, signal, web);
    const { statusCode = 0, headers } = response;
    if (statusCode === 200)
      return { type: headers['content-type'] ?? '', bytes: await read(response, mostBytes) };
    response.destroy();
    if (statusCode < 300 || statusCode > 399 || !headers.location) {
      throw new Error(`服务器没有给出图片（HTTP ${statusCode}）`);
    }
    url = new URL(headers.location, url);
  }
  throw new Error('服务器一再把请求转到别处');
}

async function read(response: IncomingMessage, mostBytes: number): Promise<Buffer> {
  const pieces: Buffer[] = [];
  let size = 0;
  for await (const piece of response as AsyncIterable<Buffer>) {
    size += piece.length;
    if (size > mostBytes) throw tooLarge(mostBytes);
    pieces.push(piece);
  }
  return unpack(Buffer.concat(pieces), response.headers['content-encoding'] ?? '', mostBytes);
}

const tooLarge = (mostBytes: number) => new Error(`图片超过 ${mostBytes / 2 ** 20} MB`);

/** `encoding`: how the server has packed them, one way after the other. */
async function unpack(bytes: Buffer, encoding: string, mostBytes: number): Promise<Buffer> {
  const packings = encoding.toLowerCase().split(/[\s,]+/);
  let unpacked = bytes;
  for (const packing of packings.reverse()) {
    if (packing === '' || packing === 'identity') continue;
    const unpacker = UNPACKERS.get(packing);
    if (!unpacker) throw new Error(NOT_UNPACKED);
    unpacked = await unpacker(unpacked, { maxOutputLength: mostBytes }).catch((error: unknown) => {
      throw error instanceof RangeError ? tooLarge(mostBytes) : new Error(NOT_UNPACKED);
    });
  }
  return unpacked;
}

/** The server's answer, from one of the addresses that were checked. */
async function ask(url: URL, signal: AbortSignal, web: Web): Promise<IncomingMessage> {
  const { protocol, hostname, port, pathname, search } = url;
  if (protocol !== 'https:' && protocol !== 'http:') throw new Error('图片不在网页服务器上');
  const host = hostname.replace(/^\[|\]$/g, '');
  const addresses = (await web.addressesOf(host)).filter(({ address }) => web.isPublic(address));
  const [first] = addresses;
  if (!first) throw new Error('图片在本机或本地网络上，不从文档里加载');

  const isSecure = protocol === 'https:';
  // Left to itself, a request through a proxy adds a port to the name.
  const headers = { ...HEADERS, host: url.host };
  const options: RequestOptions = { host, port, path: pathname + search, headers, signal };
  const proxy = proxyFor(url, web.env);
  if (proxy) {
    const at = first.family === 6 ? `[${first.address}]` : first.address;
    const socket = await tunnel(proxy, `${at}:${port || (isSecure ? 443 : 80)}`, signal);
    const servername = isIP(host) ? '' : host;
    options.createConnection = () => (isSecure ? secure({ socket, host, servername }) : socket);
  } else {
    options.agent = false;
    options.lookup = (_host, { all }, found) =>
      all ? found(null, [...addresses]) : found(null, first.address, first.family);
  }
  const request = (isSecure ? https : http).get(options);
  const [response] = await answerOf(request, 'response');
  return response;
}

function answerOf(request: ClientRequest, event: 'response' | 'connect'): ReturnType<typeof once> {
  request.setTimeout(SILENT_MS, () => request.destroy(new Error(SILENT)));
  // Who reads the answer hears of what fails from then on.
  request.on('error', mayFail);
  // So ends what is answered otherwise, such as with another protocol.
  const closed = once(request, 'close').then(() => {
    throw new Error('服务器没有给出图片');
  });
  return Promise.race([once(request, event), closed]);
}

// Proxies

/** A connection to that very address. The proxy is never given a name: where it leads there, nobody could check. */
async function tunnel(proxy: URL, address: string, signal: AbortSignal): Promise<Socket> {
  const { hostname, port, username, password } = proxy;
  const login = Buffer.from(`${decodeURIComponent(username)}:${decodeURIComponent(password)}`).toString(
    'base64',
  );
  const request = http.request({
    ...{ host: hostname, port: port || 80, method: 'CONNECT', path: address, agent: false, signal },
    headers: { host: address, ...(username && { 'proxy-authorization': `Basic ${login}` }) },
  });
  request.end();
  const [{ statusCode }, socket] = await answerOf(request, 'connect');
  if (statusCode === 200) return socket;
  socket.destroy();
  throw new Error(`代理服务器没有放行（HTTP ${statusCode}）`);
}

/** As other programs read these variables. Null for none, and for one of another kind than HTTP. */
function proxyFor({ protocol, hostname }: URL, env: Web['env']): URL | null {
  const setting = (name: string) => env[name] || env[name.toUpperCase()];
  const named = setting(`${protocol.slice(0, -1)}_proxy`) || setting('all_proxy');
  const passedBy = (setting('no_proxy') ?? '').split(/[\s,]+/).filter((name) => name !== '');
  const isPassedBy = passedBy.some(
    (name) => name === '*' || `.${hostname}`.endsWith(`.${name.replace(/^\*?\./, '')}`),
  );
  const address = named?.includes('://') ? named : `http://${named}`;
  if (!named || isPassedBy || !URL.canParse(address)) return null;
  const proxy = new URL(address);
  return proxy.protocol === 'http:' ? proxy : null;
}
