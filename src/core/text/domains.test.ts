/*
 * Checks that a name alone leads to a parser and a domain, and that each domain's declaration
 * answers what may be edited or displayed. Lookups with unknown values must end at the text domain
 * instead of failing.
 */
import { describe, expect, it } from 'vitest';
import { allDomains, detectKind, domainOf, editCapabilityOf, specOf } from './domains.ts';

describe('capability domains', () => {
  it.each([
    ['a.EPUB', 'epub', 'epub'],
    ['a.doc', 'doc-legacy', 'word'],
    ['a.DOCX', 'docx', 'word'],
    ['a.PDF', 'pdf', 'pdf'],
    ['scan.Jpeg', 'image', 'image'],
    ['C:\\数据\\data.tsv', 'table', 'table'],
    ['.csv', 'table', 'table'],
    ['notes.docx.txt', 'text', 'text'],
    ['/tables.csv/README', 'text', 'text'],
    ['picture.svg', 'text', 'text'],
    ['', 'text', 'text'],
  ])('%s is parsed as %s, of the domain %s', (name, kind, domain) => {
    expect([detectKind(name), domainOf(name)]).toEqual([kind, domain]);
  });

  it('treat what is no domain as text', () => {
    // Every plain object inherits "constructor", so a lookup that didn't ask for own keys would
    // return a function here.
    expect(specOf('constructor').id).toBe('text');
    expect(specOf(undefined).id).toBe('text');
  });

  it('hand out declarations that nobody can change', () => {
    const spec = specOf('epub');
    // Freezing is shallow, so each level is checked by itself. EPUB has `defaults`; for a domain
    // without them the check would pass on undefined and prove nothing.
    for (const part of [spec, spec.options, spec.presets, spec.defaults])
      expect(Object.isFrozen(part)).toBe(true);
  });

  it('say why a file cannot be edited', () => {
    expect(editCapabilityOf('text')).toEqual({ ok: true, reason: '' });
    expect(editCapabilityOf('table')).toEqual({
      ok: false,
      reason: '表格请双击单元格编辑（改值）；原文/结构编辑暂不开放',
    });
    expect(editCapabilityOf('image').reason).toBe('图片是位图，没有可编辑的文本');
  });

  it('offer the fog everywhere but in tables', () => {
    expect(allDomains().filter((domain) => specOf(domain).options.includes('fog'))).toEqual([
      'text',
      'epub',
      'word',
      'pdf',
      'image',
    ]);
  });
});
