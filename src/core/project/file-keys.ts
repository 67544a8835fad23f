/**
 * The keys under which stored files know a document, and the names made from them. A key is the document's path
 * relative to its workspace root, with "/" between its parts.
 */

import { fnv1a } from './digest.ts';
import { toPosix } from './paths.ts';

/** Each UTF-16 code unit is judged alone, so a character outside the basic plane is replaced too. */
const UNREADABLE = /[^A-Za-z0-9_.\-\u4e00-\u9fff]+/g;

/** The name of a document's annotation file: a part for people, then a fingerprint that keeps keys apart. */
export function annotationFileName(rel: string): string {
  const key = toPosix(rel);
  const readable = key
    .replace(/[/\\]+/g, '_')
    .replace(UNREADABLE, '_')
    .replace(/_+/g, '_')
    .replace(/^_|_$/g, '')
    .slice(0, 80);
  return `${readable || 'file'}__${fnv1a(key)}.json`;
}

/** The key of a document that belongs to no workspace. */
export function looseKey(path: string): string {
  const whole = toPosix(path);
  const name = whole.slice(whole.lastIndexOf('/') + 1) || 'file';
  return `${name.replace(UNREADABLE, '_').slice(0, 60)}__${fnv1a(whole)}`;
}

/** A key as the store forms it; hand edits and absolute paths are not. */
export function isPlausibleRelKey(key: string): boolean {
  return !/^[A-Za-z]:(?:\/|$)/.test(key) && !key.includes('\\') && hasPlainParts(key.split('/'));
}

/** Whether a key read from another folder can name a place inside this one. */
export function isImportRelSafe(key: string): boolean {
  return !/^[A-Za-z]:[/\\]/.test(key) && hasPlainParts(key.split(/[/\\]+/));
}

/** An absolute path fails here too: its first part is empty. */
function hasPlainParts(parts: readonly string[]): boolean {
  return parts.every((part) => part !== '' && part !== '.' && part !== '..');
}
