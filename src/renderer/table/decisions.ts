/** Why a person's decision about a table could not be kept, as a sentence: what the store answers is for programs. */

const SENTENCES: Readonly<Record<string, string>> = {
  'source-corrupted': '.kovi-reader/csv.json 无法完整读取，没有改动它。请先修复或移走这个文件',
  'no-project': '这个文件不属于任何工作区，设置无处保存',
};

export const sentenceOf = (error: string) => SENTENCES[error] ?? (error || '未知原因');
