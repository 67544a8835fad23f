import { describe, expect, it } from 'vitest';
import { allDomains, domainOf, domainOfKind, editCapabilityOf, specOf, supports } from './domains.ts';

describe('capability domains', () => {
  it.each([
    ['a.EPUB', 'epub'],
    ['a.doc', 'word'],
    ['a.DOCX', 'word'],
    ['scan.JPG', 'image'],
    ['C:\\数据\\data.tsv', 'table'],
    ['.csv', 'table'],
    ['/tables.csv/README', 'text'],
    ['picture.svg', 'text'],
    ['Dockerfile', 'text'],
    ['', 'text'],
  ])('%s is of the domain %s', (name, domain) => {
    expect(domainOf(name)).toBe(domain);
  });

  it('treat what is no domain as text', () => {
    expect(specOf('constructor').id).toBe('text');
    expect(specOf(undefined).id).toBe('text');
    expect(domainOfKind('anything')).toBe('text');
    expect(domainOfKind('doc-legacy')).toBe('word');
  });

  it('hand out declarations that nobody can change', () => {
    const spec = specOf('epub');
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
    expect(allDomains().filter((domain) => supports(domain, 'fog'))).toEqual([
      'text',
      'epub',
      'word',
      'pdf',
      'image',
    ]);
  });
});
