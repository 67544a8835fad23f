/** The paragraphs of a Word document's XML, as a reader sees their text. Those in tables are like any other. */

import type { TextSpan } from '../../core/book/document.ts';
import { decodeEntities } from '../../core/text/entities.ts';
import { attrOf, readTags, type Tag } from '../markup.ts';
import type { CellStart, TableRow } from '../table-row.ts';
import type { DocxBlock } from './block.ts';
import { DocxTable } from './docx-table.ts';
import { drawnBy, equationOf, quoted } from './equation-field.ts';
import { FormField } from './form-field.ts';
import { FormulaText } from './formulas.ts';
import { isApart, type Piece, textPiece } from './linear-formula.ts';
import { OpenField } from './open-field.ts';
import { ParagraphDraft } from './paragraph-draft.ts';
import { type DocxStyles, isOn, type Switch, type Switches, takeSwitch } from './styles.ts';
import { signOf, textIn } from './symbol-fonts.ts';

const NOTE_TAGS = ['footnote', 'endnote'] as const;

/** The paragraphs of each footnote and endnote that has any. The lines that part them from the text are no notes. */
export function readNotes(source: string, styles: DocxStyles): ReadonlyMap<string, readonly DocxBlock[]> {
  const notes = new Map<string, readonly DocxBlock[]>();
  let note = '';
  let tags: Tag[] = [];
  for (const tag of readTags(source)) {
    const kind = NOTE_TAGS.find((kind) => tag.name === `w:${kind}`);
    if (!kind) tags.push(tag);
    else if (tag.closing) {
      const blocks = note ? readBlocks(tags, styles) : [];
      if (blocks.length > 0) notes.set(note, blocks);
      note = '';
    } else {
      const isText = (attrOf(tag.attributes, 'w:type') ?? 'normal') === 'normal';
      note = isText ? `${kind} ${attrOf(tag.attributes, 'w:id')}` : '';
      tags = [];
    }
  }
  return notes;
}

export function readBlocks(tags: Iterable<Tag>, styles: DocxStyles): DocxBlock[] {
  const reader = new BlockReader(styles);
  for (const tag of tags) reader.take(tag);
  return reader.finish();
}

/** What the properties of a run of characters say, up to the next one. */
interface Run {
  raised?: TextSpan['kind'] | undefined;
  readonly switches: Switches;
  style: string;
  font: string;
  /** Its text is the number or the sign of the last note. */
  hasOwnMark: boolean;
}

const newRun = (): Run => ({ switches: {}, style: '', font: '', hasOwnMark: false });

const RAISED: ReadonlyMap<string, TextSpan['kind']> = new Map([
  ['superscript', 'sup'],
  ['subscript', 'sub'],
]);

/** What parts the text in it from the text around it. */
const APART: ReadonlySet<string> = new Set(['w:tbl', 'w:tc', 'w:txbxcontent']);

/**
 * What is shown elsewhere, or no more: text boxes come twice, the second time for programs that can't show the first, and
 * tracked changes keep what was deleted and how text and tables have looked.
 */
const PASSED_OVER: ReadonlySet<string> = new Set([
  'mc:fallback',
  'w:del',
  'w:rprchange',
  'w:tblprchange',
  'w:tblprexchange',
  'w:tcprchange',
]);

/** Nothing of them is shown but the text that a picture may have in it. */
const PICTURES: ReadonlySet<string> = new Set(['w:drawing', 'w:pict', 'w:object']);

const OUTSIDE_OF_ROWS: CellStart = { isFurther: false, emptyCells: [] };

/** Characters that have elements of their own. */
const CHARACTERS: ReadonlyMap<string, string> = new Map([
  ['w:tab', '\t'],
  ['w:ptab', '\t'],
  ['w:br', '\n'],
  ['w:cr', '\n'],
  ['w:nobreakhyphen', '-'],
]);

/**
 * Marks, places and fog know a paragraph by its number, which counts those with words, whether they are seen or not. What
 * stands for itself without any, a formula or a sign, joins the one beside it.
 */
class BlockReader {
  readonly #drafts: ParagraphDraft[] = [];
  #draft = new ParagraphDraft();
  #run = newRun();
  #formula: FormulaText | null = null;
  #field = new FormField();
  /** The fields around the text, from the outermost on. */
  readonly #fields: OpenField[] = [];
  /** How many texts were seen. */
  #seen = 0;
  /** What stands at the end of the paragraph. */
  #kind: Piece['kind'] = 'text';
  /** A reading comes before the text above which it stands. */
  #reading = '';
  #isReading = false;
  #inText = false;
  /** How many elements are open that are passed over. */
  #passedOver = 0;
  /** How many are open from which the text has moved elsewhere. */
  #movedFrom = 0;
  /** The cells around the text. */
  #cells = 0;
  /** The paragraphs before the row of the table that is read. */
  #row = 0;
  /** The tables around the text: a cell may have one in it. */
  readonly #tables: DocxTable[] = [];
  /** Nothing stands before the paragraph in its cell or its box. */
  #isFirst = true;

  constructor(private readonly styles: DocxStyles) {}

  take(tag: Tag): void {
    const { name, closing, selfClosing, attributes, text } = tag;
    const step = selfClosing ? 0 : closing ? -1 : 1;
    if (PASSED_OVER.has(name)) this.#passedOver += step;
    if (this.#passedOver > 0) return;
    if (this.#inText) this.#addText(decodeEntities(text));
    if (name === 'w:instrtext' && closing)
      this.#fields.at(-1)?.addCode(decodeEntities(text), this.#run.raised);
    this.#inText = (name === 'w:t' || name === 'm:t') && step > 0;
    if (name === 'w:movefrom') this.#movedFrom += step;
    if (name === 'w:tc') this.#cells += step;
    if (name === 'w:tbl' && step > 0) this.#tables.push(new DocxTable(this.styles, this.#tableRow));
    if (name === 'w:tbl' && step < 0) this.#tables.pop();
    this.#tables.at(-1)?.take(tag);
    if (APART.has(name)) this.#isFirst = true;
    if (name === 'm:omath') {
      this.#endFormula();
      if (step > 0) this.#formula = new FormulaText();
    } else if (this.#formula && name.startsWith('m:')) {
      if (name === 'm:r') this.#run = newRun();
      this.#formula.take(name.slice(2), tag);
    } else if (closing) this.#end(name);
    else this.#begin(name, attributes);
  }

  finish(): DocxBlock[] {
    if (!this.#draft.isBlank) this.#drafts.push(this.#draft);
    // The number of a note may stand alone in the last paragraph.
    else this.#drafts.at(-1)?.join('', this.#draft);
    return this.#drafts.map((draft) => {
      const block = draft.block(this.#levelOf(draft));
      return this.styles.get(draft.style)?.isTitle ? { ...block, isTitle: true } : block;
    });
  }

  #begin(name: string, attributes: string): void {
    const value = () => attrOf(attributes, 'w:val') ?? '';
    const draft = this.#draft;
    const character = CHARACTERS.get(name);
    if (character) this.#add(character);
    switch (name) {
      case 'w:r':
        this.#run = newRun();
        break;
      case 'w:sym':
        this.#add(signOf(attrOf(attributes, 'w:font') ?? '', attrOf(attributes, 'w:char') ?? ''));
        break;
      case 'w:footnotereference':
      case 'w:endnotereference':
        this.#refer(`${name.slice(2, -'reference'.length)} ${attrOf(attributes, 'w:id')}`, attributes);
        break;
      case 'w:tr':
        this.#row = this.#drafts.length;
        break;
      case 'w:tc':
        this.#tableRow?.beginCell();
        break;
      case 'w:vmerge':
      case 'w:hmerge':
        if (value() !== 'restart') this.#tableRow?.fillCell();
        break;
      case 'w:numpr':
        draft.isList = true;
        break;
      case 'w:numid':
        draft.isCounted = isOn(attributes);
        break;
      case 'w:pstyle':
        draft.style ||= value();
        break;
      case 'w:outlinelvl':
        draft.outline ||= value();
        break;
      case 'w:rt':
        this.#isReading = true;
        this.#reading = '';
        break;
      case 'w:rubybase':
        draft.beginBase();
        break;
      case 'w:fldchar':
        this.#takeField(attrOf(attributes, 'w:fldchartype'));
        break;
      case 'w:ffdata':
        this.#field = new FormField();
        break;
      default:
        if (PICTURES.has(name)) this.#tableRow?.fillCell();
        this.#field.take(name, attributes);
        takeProperty(this.#run, name, attributes);
    }
  }

  #end(name: string): void {
    if (name === 'w:p') this.#endParagraph();
    else if (name === 'w:checkbox') this.#add(this.#field.box);
    else if (name === 'w:ddlist') this.#add(this.#field.choice);
    else if (name === 'w:rt') this.#isReading = false;
    else if (name === 'w:rubybase' && this.#reading) {
      this.#draft.endBase(this.#reading);
      this.#reading = '';
    }
  }

  #addText(text: string): void {
    const hasText = /\S/.test(text);
    if (this.#formula) this.#draft.hasFormula ||= hasText;
    else this.#draft.hasWords ||= hasText;
    this.#add(textIn(this.#run.font, text));
  }

  #add(text: string, isField = false): void {
    if (this.#isUnseen) return;
    if (/\S/.test(text)) this.#seen += 1;
    const { raised } = this.#run;
    const equation = this.#equation;
    const struck = this.#has('w:strike') || this.#has('w:dstrike') ? (['s'] as const) : [];
    if (this.#formula) this.#formula.add(text, struck);
    else if (this.#isReading) this.#reading += text;
    else if (equation) equation.addSeen(quoted(text), this.#seen);
    else {
      const last = this.#kind !== 'text' && this.#last;
      if (last && isApart(last, textPiece(text))) this.#draft.add(' ');
      this.#draft.add(text, [
        ...struck,
        ...(raised ? [raised] : []),
        ...(isField ? (['field'] as const) : []),
      ]);
      this.#kind = 'text';
    }
    if (this.#run.hasOwnMark) this.#draft.endMark();
  }

  get #isUnseen(): boolean {
    return this.#movedFrom > 0 || this.#has('w:vanish');
  }

  /** What the run itself doesn't say, its styles do. */
  #has(property: Switch): boolean {
    const { switches, style } = this.#run;
    const isOnBy = (id: string) => this.styles.get(id)?.switches[property] === true;
    return switches[property] ?? (isOnBy(style) || isOnBy(this.#draft.style));
  }

  #refer(note: string, attributes: string): void {
    if (this.#isUnseen) return;
    this.#draft.refer(note);
    this.#run.hasOwnMark = /^(?:1|true|on)$/.test(attrOf(attributes, 'w:custommarkfollows') ?? '');
  }

  /** The field in whose formula the text stands. */
  get #equation(): OpenField | null {
    const field = this.#fields.at(-1)?.target;
    return field?.isEquation ? field : null;
  }

  /** What stands in front of the next text. */
  get #last(): Piece | undefined {
    const text = this.#draft.end.trim();
    return text ? { text, kind: this.#kind } : undefined;
  }

  #takeField(step: string | null): void {
    if (step === 'begin') this.#fields.push(new OpenField(this.#seen, this.#fields.at(-1)));
    if (step === 'separate') this.#fields.at(-1)?.endCode();
    const field = step === 'end' ? this.#fields.pop() : undefined;
    const equation = field?.seen === this.#seen ? equationOf(field.code) : '';
    if (!equation) return;
    const outer = this.#equation;
    if (outer) outer.addSeen(equation, this.#seen);
    else {
      const { text, kind } = drawnBy(equation, this.#last);
      this.#add(text, true);
      this.#kind = kind;
    }
  }

  #endFormula(): void {
    if (this.#formula) this.#draft.addFormula(this.#formula);
    this.#formula = null;
  }

  /** A text box stands inside a paragraph. What follows its first paragraph is one of its own. */
  #endParagraph(): void {
    this.#endFormula();
    // One whose end is missing would take all the text that follows.
    while (this.#equation) this.#takeField('end');
    const draft = this.#draft;
    this.#placeInRow(draft);
    const before = this.#drafts.at(-1);
    const isInRow = this.#cells > 0;
    const isBehindText = before !== undefined && this.#levelOf(before) === 0;
    if (draft.hasWords || draft.hasFormula) {
      if (!draft.hasWords && isBehindText && !this.#isFirst) before.join('\n', draft);
      else this.#drafts.push(draft);
      this.#isFirst = false;
    } else if (before && isInRow && this.#drafts.length > this.#row && !draft.isBlank)
      before.join(' ', draft);
    else if (isBehindText && !isInRow && !draft.isBlank) before.join('\n', draft);
    else {
      draft.goOn(isInRow ? ' ' : '\n');
      return;
    }
    this.#draft = new ParagraphDraft();
  }

  get #tableRow(): TableRow | null {
    return this.#tables.at(-1)?.row ?? null;
  }

  #placeInRow(draft: ParagraphDraft): void {
    const row = this.#tableRow;
    draft.isInTable = row !== null;
    if (draft.seen) {
      const start = row ? row.beginText() : OUTSIDE_OF_ROWS;
      if (start) draft.begin(start);
      if (start && row) this.#tables.at(-1)?.takeText(draft.seen);
      return;
    }
    if (draft.isCounted ?? this.styles.get(draft.style)?.switches['w:numid']) row?.countCell();
    if (draft.hasWords && row?.texts) draft.joinLine();
  }

  #levelOf({ style, outline }: ParagraphDraft): number {
    const named = /^(?:heading|标题)\s*([1-6])$/i.exec(style)?.[1];
    if (named) return Number(named);
    if (/^[0-5]$/.test(outline)) return Number(outline) + 1;
    return this.styles.get(style)?.level ?? 0;
  }
}

/** Most runs name an ordinary font, which changes nothing. */
const SIGN_FONT = /symbol|dings/i;

function takeProperty(run: Run, name: string, attributes: string): void {
  if (name === 'w:vertalign') run.raised = RAISED.get(attrOf(attributes, 'w:val') ?? '');
  else if (name === 'w:rstyle') run.style = attrOf(attributes, 'w:val') ?? '';
  // A font of the theme counts before one that is named.
  else if (name === 'w:rfonts' && SIGN_FONT.test(attributes) && attrOf(attributes, 'w:asciitheme') === null) {
    run.font = attrOf(attributes, 'w:ascii') ?? attrOf(attributes, 'w:hansi') ?? '';
  } else takeSwitch(run.switches, name, attributes);
}
