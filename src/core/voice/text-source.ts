/** The sentences of a text of any size: one page of lines and one paragraph are held at a time. */

import { BlockBuilder, type SpeechBlock, type TextSpeechUnit, unitsOfBlock } from './blocks.ts';
import type { UnitSource } from './source.ts';

/** The lines from `start` on, without their ends. Fewer than asked for: the text has no more. */
export type LineFetcher = (start: number, count: number) => readonly string[] | Promise<readonly string[]>;

/** A character of the text. Both count from 0. */
export interface TextPlace {
  readonly line: number;
  readonly col: number;
}

/**
 * With which sentence reading begins: with the one that holds the place, with the very character, or with the first
 * sentence that begins there or behind.
 */
export type Beginning = 'sentence' | 'character' | 'next sentence';

const PAGE_LINES = 512;

export class BlockReader {
  private readonly fetchLines: LineFetcher;
  private page: readonly string[] = [];
  private used = 0;
  private cursor: number;
  private isAtEnd = false;

  constructor(fetchLines: LineFetcher, startLine = 0) {
    this.fetchLines = fetchLines;
    this.cursor = startLine;
  }

  /** Null at the end of the text. */
  async nextBlock(): Promise<SpeechBlock | null> {
    const builder = new BlockBuilder();
    for (;;) {
      while (this.used < this.page.length) {
        const block = builder.addLine(this.page[this.used++], this.cursor++);
        if (block) return block;
      }
      if (this.isAtEnd) return builder.finish();
      this.page = await this.fetchLines(this.cursor, PAGE_LINES);
      this.used = 0;
      this.isAtEnd = this.page.length < PAGE_LINES;
    }
  }
}

export class TextUnitSource implements UnitSource<TextSpeechUnit> {
  private readonly reader: BlockReader;
  private readonly start: TextPlace;
  private readonly beginning: Beginning;
  private units: Iterator<Omit<TextSpeechUnit, 'index'>> = [].values();
  private given = 0;

  constructor(
    fetchLines: LineFetcher,
    start: TextPlace = { line: 0, col: 0 },
    beginning: Beginning = 'sentence',
  ) {
    this.reader = new BlockReader(fetchLines, start.line);
    this.start = start;
    this.beginning = beginning;
  }

  async nextUnit(): Promise<TextSpeechUnit | null> {
    for (;;) {
      const next = this.units.next();
      if (next.done) {
        const block = await this.reader.nextBlock();
        if (!block) return null;
        this.units = unitsOfBlock(block, this.beginning === 'character' ? this.startIn(block) : 0);
      } else if (!this.isBefore(next.value)) {
        return { ...next.value, index: this.given++ };
      }
    }
  }

  private startIn({ text, lines: [first, second] }: SpeechBlock): number {
    const end = second ? second.at - 1 : text.length;
    return first!.line === this.start.line ? Math.min(this.start.col, end) : 0;
  }

  private isBefore(unit: Omit<TextSpeechUnit, 'index'>): boolean {
    const { line, col } = this.start;
    return this.beginning === 'next sentence'
      ? unit.startLine === line && unit.startCol < col
      : unit.endLine === line && unit.endCol < col;
  }
}
