/**
 * What the main process tells about the open text, taken once and here. The text mode follows it before all others, so
 * whoever else hears of it finds the rows in force; in which order these hear it makes no difference.
 */

import type { Pushes } from '../../../bridge/catalogue.ts';
import type { OfFile } from '../../../bridge/families/in-force.ts';
import { isSameFilePath } from '../../../core/project/identity.ts';
import type { PageBase } from '../base.ts';
import type { TextFile } from '../open-file.ts';

const TEXT_PUSHES = [
  'bigfile:replaced',
  'bigfile:index-progress',
  'bigfile:index-done',
  'bigfile:index-error',
  'encoding:changed',
  'book:content-replaced',
  'file:changed',
] as const;

type TextPush = (typeof TEXT_PUSHES)[number];

/** What is done at each of them. */
export type HearsNews = { readonly [Push in TextPush]?: (file: TextFile, news: Pushes[Push]) => void };

export class TextNews {
  readonly #listeners: HearsNews[];

  constructor({ state, koviReader }: Pick<PageBase, 'state' | 'koviReader'>, textMode: HearsNews) {
    this.#listeners = [textMode];
    const take = <Push extends TextPush>(push: Push) =>
      koviReader.on(push, (news: Pushes[Push]) => {
        const { file } = state;
        if (file?.kind !== 'text' || !isSameFilePath((news as OfFile).path, file.path)) return;
        for (const { [push]: hear } of this.#listeners) {
          try {
            hear?.(file, news);
          } catch (fault) {
            // What one makes of it is not the next one's affair.
            reportError(fault);
          }
        }
      });
    TEXT_PUSHES.forEach(take);
  }

  listen(listener: HearsNews): void {
    this.#listeners.push(listener);
  }
}
