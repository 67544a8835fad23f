/**
 * Lets the browser answer a press although its commands are kept away. The page's scripts and the one that keeps them away
 * are built apart, so the word stands on the event itself.
 */

const LEFT = Symbol.for('kovi-reader:left-to-browser');

export function leaveToBrowser(press: KeyboardEvent): void {
  Object.assign(press, { [LEFT]: true });
}

export const isLeftToBrowser = (press: KeyboardEvent): boolean => LEFT in press;
