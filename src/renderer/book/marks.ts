/** The annotations of the open book, each on the words for which it was made, wherever these stand in the book now. */

import { type Annotation, groupByParagraph } from '../../core/book/annotation.ts';
import type { BookRange, DocumentModel, ParagraphPlace } from '../../core/book/document.ts';
import { markedPlace } from '../../core/book/marked-place.ts';

export class BookMarks {
  private doc: DocumentModel | null = null;
  /** As far as somebody has asked. */
  private places = new WeakMap<Annotation, BookRange | null>();
  private byParagraph: ReadonlyMap<string, readonly Annotation[]> = new Map();

  open(doc: DocumentModel | null, annotations: readonly Annotation[]): void {
    this.doc = doc;
    this.places = new WeakMap();
    this.replace(annotations);
  }

  /** Answers the paragraphs that may look different now. */
  replace(annotations: readonly Annotation[]): readonly ParagraphPlace[] {
    const before = this.byParagraph;
    this.byParagraph = groupByParagraph(
      annotations.flatMap((annotation) => {
        const place = this.placeOf(annotation);
        return place ? [{ ...annotation, ...place }] : [];
      }),
    );
    return [...new Set([...before.keys(), ...this.byParagraph.keys()])].map((key) => {
      const [chapter, paragraph] = key.split(':').map(Number);
      return { chapter: chapter!, paragraph: paragraph! };
    });
  }

  within({ chapter, paragraph }: ParagraphPlace): readonly Annotation[] {
    return this.byParagraph.get(`${chapter}:${paragraph}`) ?? [];
  }

  /** Null when its words are gone. */
  placeOf(annotation: Annotation): BookRange | null {
    const known = this.places.get(annotation);
    if (known !== undefined || !this.doc) return known ?? null;
    const place = markedPlace(annotation, this.doc);
    this.places.set(annotation, place);
    return place;
  }
}
