/** The annotations of the open book, each on the words for which it was made, wherever these stand in the book now. */

import { type Annotation, groupByParagraph } from '../../core/book/annotation.ts';
import type { BookRange, DocumentModel, ParagraphPlace } from '../../core/book/document.ts';
import { markedPlaces } from '../../core/book/marked-place.ts';

export class BookMarks {
  private doc: DocumentModel | null = null;
  /** Null where its words are gone. */
  private places = new WeakMap<Annotation, BookRange | null>();
  private byParagraph: ReadonlyMap<string, readonly Annotation[]> = new Map();

  open(doc: DocumentModel | null, annotations: readonly Annotation[]): void {
    this.doc = doc;
    this.places = new WeakMap();
    this.replace(annotations);
  }

  /** Answers the paragraphs that may look different now. */
  replace(annotations: readonly Annotation[]): readonly ParagraphPlace[] {
    const added = annotations.filter((annotation) => !this.places.has(annotation));
    const found = this.doc && markedPlaces(added, this.doc);
    for (const annotation of added) this.places.set(annotation, found?.get(annotation) ?? null);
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
    return this.places.get(annotation) ?? null;
  }
}
