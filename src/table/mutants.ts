/**
 * Slips of the hand, as people make them in tables. A grammar that reads a column's values but not its slips has understood
 * something; one that reads both says nothing. The set is fixed, since scores are relative to it.
 */

const MUTANT_CAP = 200;

export interface Mutator {
  readonly name: string;
  /** The text with one slip, or as it was where there is nothing to slip on. */
  readonly mutate: (text: string) => string;
}

const MUTATORS: readonly Mutator[] = [
  { name: '全角分隔符', mutate: (text) => text.replace('|', '｜').replace(';', '；') },
  { name: '小数点写成逗号', mutate: (text) => text.replace(/(\d)\.(\d)/, '$1,$2') },
  {
    name: '分隔符互换',
    mutate: (text) => (text.includes('|') ? text.replace('|', ':') : text.replace(';', '|')),
  },
  { name: '重复分隔符', mutate: (text) => text.replace(/[;|#]/, '$&$&') },
  { name: '漏掉一个值', mutate: (text) => text.replace(/([;|#])[\d.]+/, '$1') },
  { name: '数字混入字母', mutate: (text) => text.replace(/(\d)\d/, '$1O') },
  { name: '尾随分隔符', mutate: (text) => `${text};` },
  { name: '多一个字段', mutate: (text) => text.replace(';', '|999;') },
  { name: '数字变空', mutate: (text) => text.replace(/([;|#])[\d.]+([;|#])/, '$1$2') },
];

export function generateMutants(values: readonly string[]): string[] {
  const mutants: string[] = [];
  for (const value of values) {
    for (const { mutate } of MUTATORS) {
      if (mutants.length >= MUTANT_CAP) return mutants;
      const mutant = mutate(value);
      if (mutant !== value) mutants.push(mutant);
    }
  }
  return mutants;
}
