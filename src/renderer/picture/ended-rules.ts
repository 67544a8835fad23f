/** As in `ended-moves.ts`, for what moves in a drawing by its style sheets. Each movement keeps its distance from the others. */

import { PASSED } from './ended-moves.ts';

const DELAYED = /(?<![\w-])(?:-webkit-)?animation(-delay)?\s*:([^;}!]*)(?:![^;}]*)?/gi;
/** Of a list. Commas within brackets don't part it. */
const PART = /(?:[^,()]|\((?:[^()]|\([^()]*\))*\))+/g;
const FUNCTION = /\([^()]*\)/g;
const TIME = /(?<![\w.-])[+-]?[\d.]+m?s\b/gi;

/** For those whose rules say nothing of a delay. What changes slowly has changed. */
const ALL = `*, ::before, ::after { animation-delay: -${PASSED}s !important; transition: none !important }`;

export function endRules(root: Element): void {
  for (const sheet of root.querySelectorAll('style')) sheet.textContent = ended(sheet.textContent);
  for (const element of root.querySelectorAll('[style]'))
    element.setAttribute('style', ended(element.getAttribute('style')!));
  const sheet = root.ownerDocument.createElementNS(root.namespaceURI, 'style');
  sheet.textContent = ALL;
  root.append(sheet);
}

const ended = (rules: string): string =>
  rules.replace(DELAYED, (rule, isDelay: string | undefined, value: string) => {
    const delays = value.match(PART)?.map((part) => {
      // The first time is how long it takes.
      const delay = isDelay ? part : part.replace(FUNCTION, '').match(TIME)?.[1];
      return `calc(${delay ?? '0s'} - ${PASSED}s)`;
    });
    return `${rule}; animation-delay: ${delays} !important`;
  });
