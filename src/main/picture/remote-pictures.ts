/** Answers a page with the pictures on the web that a person has clicked in a document. */

import { messageOf } from '../../core/app/faults.ts';
import { MAX_PICTURE_BYTES, PICTURE_PIECE_BYTES } from '../../parsers/markdown/pictures.ts';
import type { OriginRequest, OriginResponse } from '../../platform/types.ts';
import { type FetchedFile, fetchPublic } from './fetch-public.ts';

/** The page asks for a picture piece by piece, one right after the other. */
const KEPT_MS = 60_000;

/** Answers addresses made by `remotePictureAddress`. Why there is no picture comes as text. */
export function remotePictures(): (request: Pick<OriginRequest, 'url'>) => Promise<OriginResponse> {
  const kept = new Map<string, Promise<FetchedFile>>();

  function fetchAnew(address: string): Promise<FetchedFile> {
    const fetched = fetchPublic(address, MAX_PICTURE_BYTES);
    kept.set(address, fetched);
    const forget = () => void kept.delete(address);
    fetched.then(() => setTimeout(forget, KEPT_MS).unref(), forget);
    return fetched;
  }

  return async ({ url: { searchParams } }) => {
    const address = searchParams.get('address') ?? '';
    const from = Number(searchParams.get('from'));
    try {
      const { type, bytes } = await (kept.get(address) ?? fetchAnew(address));
      const contentType = type.startsWith('image/') ? type : 'application/octet-stream';
      return { body: bytes.subarray(from, from + PICTURE_PIECE_BYTES), contentType };
    } catch (error) {
      return { body: Buffer.from(sentenceOf(error)), contentType: 'text/plain; charset=utf-8' };
    }
  };
}

/** What the system or the network says has a code. */
const sentenceOf = (error: unknown) =>
  error instanceof Error && 'code' in error ? '连不上图片所在的服务器，请检查网络' : messageOf(error);
