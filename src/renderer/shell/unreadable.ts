/** The bar that says why a text looks garbled: it is in an encoding that the reader knows and can't show yet. */

import type { EncodingInfo } from '../../bridge/families/encoding.ts';
import { type EncodingId, isSupported, labelOf } from '../../core/text/encodings.ts';
import type { PageBase } from './base.ts';

export function wireUnreadable({ state, elements, onChange }: PageBase): void {
  const bar = elements['unreadable-bar'];

  onChange(['encoding'], () => {
    const name = state.encoding && unreadableAs(state.encoding);
    bar.classList.toggle('on', name !== null);
    if (name === null) return;
    elements['unreadable-text'].textContent =
      `这是 ${name} 编码的文本，暂时不能正确显示。请用其他程序另存为 UTF-8 后再打开`;
  });
  elements['unreadable-dismiss'].addEventListener('click', () => bar.classList.remove('on'));
}

/** Null for what can be shown, and for what a person reads otherwise by choice. */
function unreadableAs({ detectedSupported, detectedId, confidence }: EncodingInfo): string | null {
  if (detectedSupported || confidence === 'user') return null;
  // The registry has no row for UTF-32 and answers for UTF-8.
  return isSupported(detectedId) ? 'UTF-32' : labelOf(detectedId as EncodingId);
}
