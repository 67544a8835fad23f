import { expect, it } from 'vitest';
import { domainOf, domainOfKind } from '../core/text/domains.ts';
import { detectKind, unsupportedReason } from './kind.ts';

it.each([
  ['Book.EPUB', 'epub'],
  ['a.DOCX', 'docx'],
  ['a.doc', 'doc-legacy'],
  ['a.PDF', 'pdf'],
  ['a.Jpeg', 'image'],
  ['data.TSV', 'table'],
  ['.csv', 'table'],
  ['notes.docx.txt', 'text'],
  ['logo.svg', 'text'],
  ['README', 'text'],
])('%s is %s, and of the same domain by name and by kind', (name, kind) => {
  expect(detectKind(name)).toBe(kind);
  expect(domainOfKind(detectKind(name))).toBe(domainOf(name));
});

it('has a reason for what can not be opened only', () => {
  expect(unsupportedReason('doc-legacy')).toContain('另存为 .docx');
  expect(unsupportedReason('pdf')).toBeNull();
});
