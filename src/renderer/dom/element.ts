/** Makes and finds elements: the only two things the page does with them that the browser says in too many words. */

/** Makes an element with its properties and what it holds. */
export function element<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  properties: Partial<Omit<HTMLElementTagNameMap[Tag], 'dataset' | 'style' | 'classList'>> = {},
  ...children: readonly (Node | string)[]
): HTMLElementTagNameMap[Tag] {
  const made = Object.assign(document.createElement(tag), properties);
  made.append(...children);
  return made;
}

/** An element of the page's markup. One that is missing is a fault found at the start. */
export function elementById<Type extends HTMLElement = HTMLElement>(
  id: string,
  type: new () => Type = HTMLElement as never,
): Type {
  const found = document.getElementById(id);
  if (found instanceof type) return found;
  throw new TypeError(`The page has no ${type.name} "${id}"`);
}
