/** The name proposed for a file of extracted lines. The query in it tells apart the many files of one investigation. */

const MAX_TAG_LENGTH = 24;

export function extractName(source: string, queryText: string): string {
  const base = source.split(/[\\/]/).at(-1) || 'extract';
  const dot = base.lastIndexOf('.');
  const [stem, extension] = dot > 0 ? [base.slice(0, dot), base.slice(dot)] : [base, '.txt'];
  const tag = queryText.replace(/[\\/:*?"<>|\s]+/g, '_').slice(0, MAX_TAG_LENGTH);
  return `${[stem, '提取', tag].filter(Boolean).join('-')}${extension}`;
}
