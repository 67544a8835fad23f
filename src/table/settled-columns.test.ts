import { expect, it } from 'vitest';
import { addNegation } from './profile.ts';
import { schemaOfLines } from './schema.ts';
import { settledColumns } from './settled-columns.ts';

const header = ['id,"name', 'of ship",town,phone'];

it.each<[string, readonly string[], string, string]>([
  ['the first half of a name', header, 'name', 'name of ship'],
  // Read line by line, "town" stood over the names of ships and "phone" over the towns.
  ['a name that stood over another column', header, 'town', 'name of ship'],
  ['a name that a column bears now', header, 'phone', 'town'],
  ['a title', ['Ships,,,', ',,,unit: t', 'id,name,town,phone'], 'Ships', 'id'],
  ['a place below a title', ['Ships,,,', ',,,unit: t', 'id,name,town,phone'], '#2', 'town'],
  ['a value that was taken for a name', [], 'Wien', '#3'],
])('still counts what was settled under %s', (_case, header, settled, column) => {
  const rows = Array.from({ length: 9 }, (_, n) => `${n},ship ${n},Wien,138${n}`);
  const schema = schemaOfLines([...header, ...rows], { headerRows: header.length, delim: ',' });
  const names = header.length > 0 ? schema.names : ['#1', '#2', '#3', '#4'];
  const settledIn = (profile = addNegation(null, 'a.csv', settled)) =>
    names.filter((_, col) => settledColumns(profile, 'a.csv', schema, names)[col]!.negated);
  expect(settledIn()).toEqual([column]);
  // What is settled now belongs to no other column either.
  for (const [col, { key }] of settledColumns(addNegation(null, '', ''), 'a.csv', schema, names).entries()) {
    expect(settledIn(addNegation(null, 'a.csv', key))).toEqual([names[col]]);
  }
});
