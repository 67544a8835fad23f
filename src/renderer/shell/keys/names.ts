/** How keys are called in what a person reads: "Ctrl+Shift+N" is ⇧⌘N on macOS. */

const COMBINATION = /((?:(?:Ctrl|Alt|Shift)\+)+)([A-Z]\w+|[^\s（）])/g;

export function keyNames(text: string, platform: string): string {
  if (platform !== 'darwin') return text;
  return text.replace(COMBINATION, (_, held: string, key: string) => {
    // With Command these two hide and minimise windows.
    const control = /^[HM]$/.test(key) ? '⌃' : '⌘';
    const has = (name: string, sign: string) => (held.includes(name) ? sign : '');
    const others = has('Alt', '⌥') + has('Shift', '⇧');
    return (control === '⌃' ? has('Ctrl', control) + others : others + has('Ctrl', control)) + key;
  });
}

/** Alone, a view on a page of its own has no application around it. */
const platform = typeof window === 'undefined' ? '' : (window.koviReader?.platform ?? '');

/** For a text of the application's own. */
export const withKeys = (text: string) => keyNames(text, platform);

/** For what stands in the page's document from the beginning. */
export function nameKeysIn(root: ParentNode): void {
  for (const each of root.querySelectorAll<HTMLElement>('[title*="+"]')) each.title = withKeys(each.title);
  for (const tip of root.querySelectorAll('.drop-tip')) tip.textContent = withKeys(tip.textContent);
}
