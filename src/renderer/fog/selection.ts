// Keeps the selection over a repaint of fogged texts. Fog clears under the very drag that selects: a text rebuilt
// meanwhile would take the selection's ends with it.
import { textOffsetOf, textPointAt } from './hit.ts';

type Place = readonly [node: Node, offset: number];

/** `texts` are the elements that `repaint` rebuilds, each with the same characters as before. */
export function keepSelection(texts: readonly Element[], repaint: () => void): void {
  const selection = document.getSelection();
  const { anchorNode, focusNode } = selection ?? {};
  if (!selection || !anchorNode || !focusNode || !texts.some((text) => selection.containsNode(text, true))) {
    repaint();
    return;
  }
  const anchor = remember(texts, [anchorNode, selection.anchorOffset]);
  const focus = remember(texts, [focusNode, selection.focusOffset]);
  repaint();
  selection.setBaseAndExtent(...anchor(), ...focus());
}

/** Returns how to find the place again after the repaint. */
function remember(texts: readonly Element[], place: Place): () => Place {
  const text = texts.find((candidate) => candidate.contains(place[0]));
  if (!text) return () => place;
  const offset = textOffsetOf(text, ...place);
  return () => textPointAt(text, offset);
}
