/*
 * Checks that `parseProject` keeps the usable fields of a text and reports certain faults, and
 * that what `serializeProject` writes reads back to the same text.
 */
import { expect, it } from 'vitest';
import { emptyProject, parseProject, serializeProject } from './settings.ts';

// An empty style becomes null, and a non-string encoding or an unknown member such as `x` goes
// without a message.
it.each([
  ['[]', emptyProject(), ['project.json 根节点必须是对象']],
  ['{"style":"read"}', emptyProject(), ['project.json 的 style 不是对象，已忽略']],
  ['{"style":{},"encoding":{"default":7}}', emptyProject(), []],
  [
    '{"version":2,"style":{"preset":"read","diff":{"wrap":"on"},"x":1},"encoding":{"default":"gbk"}}',
    { version: 2, style: { preset: 'read', diff: { wrap: 'on' } }, encoding: { default: 'gbk' } },
    ['project.json 版本 2 高于当前支持的 1，部分设置可能被忽略'],
  ],
])('reads %s', (text, project, errors) => expect(parseProject(text)).toEqual({ project, errors }));

it('says why a text is no JSON', () => {
  // `JSON.parse` does not count a byte order mark as white space. The last dot demands a reason
  // after the colon.
  expect(parseProject('\ufeff{}').errors[0]).toMatch(/^project\.json 不是合法 JSON：./);
});

it('writes three fields and reads them back', () => {
  const project = { ...emptyProject(), style: { preset: 'read' }, extra: 1 };
  const text = serializeProject(project);
  expect(text).toBe(
    '{\n  "version": 1,\n  "style": {\n    "preset": "read"\n  },\n  "encoding": {\n    "default": null\n  }\n}\n',
  );
  expect(serializeProject(parseProject(text).project)).toBe(text);
});
