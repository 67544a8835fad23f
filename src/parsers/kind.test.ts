/*
 * The old Word format gets a sentence for a person; a PDF opens and gets null.
 */
import { expect, it } from 'vitest';
import { unsupportedReason } from './kind.ts';

it('has a reason for what can not be opened only', () => {
  expect(unsupportedReason('doc-legacy')).toContain('另存为 .docx');
  expect(unsupportedReason('pdf')).toBeNull();
});
