import { describe, expect, it } from 'vitest';
import { dialogFilters, extensionOf, isOpenable, OPENABLE_EXTENSIONS, pictureTypeOf } from './file-types.ts';

describe('featured file types', () => {
  it.each([
    ['notes.TXT', 'txt'],
    ['archive.tar.gz', 'gz'],
    ['.gitignore', ''],
    ['name.', ''],
    ['README', ''],
    ['/home/v1.2/README', ''],
    ['C:\\v1.2\\README', ''],
    ['', ''],
  ])('the extension of "%s" is "%s"', (name, extension) => {
    expect(extensionOf(name)).toBe(extension);
  });

  it.each([
    ['Images/Cover.JPG', 'image/jpeg'],
    ['fig.svg', 'image/svg+xml'],
    ['a.tif', undefined],
    ['png', undefined],
    ['a.constructor', undefined],
  ])('%s is a picture of type %s', (name, type) => {
    expect(pictureTypeOf(name)).toBe(type);
  });

  it('accept featured files only', () => {
    expect(['DATA.CSV', '/var/log/app.log'].every(isOpenable)).toBe(true);
    expect(['report.doc', 'picture.svg', 'Dockerfile', 'settings.conf', '.csv'].some(isOpenable)).toBe(false);
  });

  it('reach the open dialog, every one of them, after the group of all files', () => {
    const groups = dialogFilters();
    expect(groups.map((group) => group.name)).toEqual([
      '所有文件',
      '电子书与文档',
      '日志与大文件',
      '表格',
      'JSON',
      'EPUB',
      'Word 文档',
      'PDF',
      '图片',
      '文本',
    ]);
    const offered = new Set(groups.flatMap((group) => group.extensions));
    expect([...offered].sort()).toEqual(['*', ...OPENABLE_EXTENSIONS].sort());
  });
});
