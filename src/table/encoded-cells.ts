/** Texts inside cells that are written in another way: Base64 (of UTF-8), and JSON. What isn't one decodes to null. */

export interface Codec {
  decode(text: string): unknown;
  /** Fails on what it can't write. */
  encode(value: unknown): string;
}

const ALPHABET = 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/';

export const CODECS = {
  base64: {
    decode(text) {
      const digits = text.replace(/={1,2}$/, '');
      if (!/^[A-Za-z0-9+/]+$/.test(digits) || digits.length % 4 === 1) return null;
      let escaped = '';
      let bits = 0;
      let value = 0;
      for (const digit of digits) {
        value = (value << 6) | ALPHABET.indexOf(digit);
        bits += 6;
        if (bits < 8) continue;
        bits -= 8;
        escaped += `%${((value >> bits) & 0xff).toString(16).padStart(2, '0')}`;
        value &= (1 << bits) - 1;
      }
      try {
        return decodeURIComponent(escaped);
      } catch {
        // Bytes that are no text: a picture, say.
        return null;
      }
    },
    encode(value) {
      const bytes = [...encodeURIComponent(String(value)).matchAll(/%(..)|./g)].map(([char, hex]) =>
        hex === undefined ? char.charCodeAt(0) : Number.parseInt(hex, 16),
      );
      let text = '';
      for (let i = 0; i < bytes.length; i += 3) {
        const [a = 0, b, c] = bytes.slice(i, i + 3);
        const three = (a << 16) | ((b ?? 0) << 8) | (c ?? 0);
        const digits = [18, 12, 6, 0].map((shift) => ALPHABET[(three >> shift) & 63]).join('');
        text +=
          b === undefined ? `${digits.slice(0, 2)}==` : c === undefined ? `${digits.slice(0, 3)}=` : digits;
      }
      return text;
    },
  },
  json: {
    decode(text) {
      try {
        return JSON.parse(text);
      } catch {
        return null;
      }
    },
    encode: (value) => JSON.stringify(value),
  },
} as const satisfies Readonly<Record<string, Codec>>;

export type CodecName = keyof typeof CODECS;
