/**
 * Whether two paths name the same file, decided from their texts. Links are not resolved here. The key serves
 * equality tests only: it is never shown, stored or opened.
 */

import { foldCase } from './paths.ts';

const WINDOWS_SHAPE = /^(?:[A-Za-z]:(?:[\\/]|$)|\\\\|\/\/)/;

/** "" for a path that has no identity; it equals nothing. */
export function pathIdentityKey(path: unknown): string {
  if (typeof path !== 'string' || path === '') return '';
  return foldCase(WINDOWS_SHAPE.test(path) ? windowsKey(path) : posixKey(path));
}

export function isSameFilePath(a: unknown, b: unknown): boolean {
  const key = pathIdentityKey(a);
  return key !== '' && key === pathIdentityKey(b);
}

function posixKey(path: string): string {
  const absolute = path.startsWith('/');
  return (absolute ? '/' : '') + foldSegments(path.split('/'), absolute).join('/');
}

function windowsKey(path: string): string {
  const plain = withoutDevicePrefix(path.replace(/\//g, '\\'));
  const [head, rest] = splitHead(plain);
  return head + foldSegments(rest.split('\\'), head !== '').join('\\');
}

function withoutDevicePrefix(path: string): string {
  if (/^\\\\\?\\UNC\\/i.test(path)) return `\\\\${path.slice(8)}`;
  return path.replace(/^\\\\[?.]\\/, '');
}

/** A drive letter is folded whatever the platform's case rule says. */
function splitHead(path: string): [head: string, rest: string] {
  if (path.startsWith('\\\\')) return ['\\\\', path.slice(2)];
  if (/^[A-Za-z]:/.test(path)) return [`${path[0]!.toLowerCase()}:\\`, path.slice(2)];
  if (path.startsWith('\\')) return ['\\', path.slice(1)];
  return ['', path];
}

function foldSegments(segments: readonly string[], absolute: boolean): string[] {
  const kept: string[] = [];
  for (const segment of segments) {
    if (segment === '' || segment === '.') continue;
    if (segment !== '..') kept.push(segment);
    else if (kept.length > 0 && kept.at(-1) !== '..') kept.pop();
    else if (!absolute) kept.push(segment);
  }
  return kept;
}
