// Loaded before the application: every download brings a tenth of the file and breaks off. Nothing leaves the machine.
const CHUNK = 1_000_000;

globalThis.fetch = async (_url, { method, headers } = {}) => {
  const total = 349_886_476;
  const head = { 'content-length': String(total), 'accept-ranges': 'bytes' };
  if (method === 'HEAD') return new Response(null, { headers: head });
  if (headers) throw new TypeError('fetch failed');
  let sent = 0;
  const body = new ReadableStream({
    async pull(stream) {
      await new Promise((resolve) => setTimeout(resolve, 40));
      if ((sent += CHUNK) < total / 10) stream.enqueue(new Uint8Array(CHUNK));
      else stream.error(new TypeError('terminated'));
    },
  });
  return new Response(body, { headers: head });
};
