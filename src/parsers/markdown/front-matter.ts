/**
 * Recognises a block of metadata at the top of a Markdown file and reads its fields for display. It is no YAML reader: it
 * never fails, and the raw text stays at hand. Lines end with line feeds alone.
 */

export interface FrontMatterField {
  readonly key: string;
  readonly value: string;
}

export interface FrontMatter {
  readonly fields: readonly FrontMatterField[];
  /** The block with both its fences. */
  readonly raw: string;
  /** The line, from 0, on which the document itself begins. */
  readonly endLine: number;
}

/** Null unless the very first line is a bare "---" that is closed later: any other is a rule across the page. */
export function parseFrontMatter(source: string): FrontMatter | null {
  const text = source.replace(/^\uFEFF/, '');
  if (!text.startsWith('---\n')) return null;
  const lines = text.split('\n');
  const end = lines.findIndex((line, i) => i > 0 && (line === '---' || line === '...'));
  if (end === -1) return null;
  return {
    fields: parseFields(lines.slice(1, end)),
    raw: lines.slice(0, end + 1).join('\n'),
    endLine: end + 1,
  };
}

interface Draft {
  readonly key: string;
  readonly own: string;
  readonly items: string[];
  readonly continuation: string[];
}

function parseFields(lines: readonly string[]): FrontMatterField[] {
  const drafts: Draft[] = [];
  /** The field that a list item would belong to: one that was left empty, until something else follows. */
  let owner: Draft | null = null;
  for (const line of lines) {
    const text = line.trimEnd();
    const item = owner && /^\s*-\s+(.*)$/.exec(text);
    if (owner && item) {
      owner.items.push(unquote(item[1]!.trim()));
      continue;
    }
    owner = null;
    if (text === '') continue;
    const field = /^([^\s:][^:]*):\s?(.*)$/.exec(text);
    if (field) {
      const draft = { key: field[1]!.trim(), own: field[2]!.trim(), items: [], continuation: [] };
      drafts.push(draft);
      if (draft.own === '') owner = draft;
    } else {
      drafts.at(-1)?.continuation.push(text.trim());
    }
  }
  return drafts.map((draft) => ({ key: draft.key, value: displayValue(draft) }));
}

function displayValue({ own, items, continuation }: Draft): string {
  if (items.length > 0) return items.map(normalised).join(', ');
  return normalised([own, ...continuation].filter((part, i) => i > 0 || part !== '').join('\n'));
}

/** A value without the quotes around it; an inline list without its brackets and the quotes of its elements. */
function normalised(value: string): string {
  const text = unquote(value.trim());
  const list = /^\[(.*)\]$/.exec(text);
  if (!list) return text;
  const elements = list[1]!.split(',').map((element) => unquote(element.trim()));
  return elements.filter((element) => element !== '').join(', ');
}

const unquote = (text: string) => /^(["'])([\s\S]*)\1$/.exec(text)?.[2] ?? text;
