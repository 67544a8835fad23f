/**
 * What reaches a window before its first page listens: answers to what the page is sure to ask, which travel with its
 * document, and messages, which follow once it is there.
 */
import { type AnswersAhead, requestText, type ToPage } from '../../bridge/wire/messages.ts';

export class Early {
  /** Null once the document has left. */
  #answers: (readonly [string, unknown])[] | null = [];
  /** Null once the page listens. */
  #messages: ToPage[] | null = [];

  answer(channel: string, args: readonly unknown[], answer: unknown): void {
    this.#answers?.push([requestText(channel, args), answer]);
  }

  takeAnswers(): AnswersAhead {
    const answers = this.#answers ?? [];
    this.#answers = null;
    return answers;
  }

  /** False when the page hears for itself. */
  keep(message: ToPage): boolean {
    this.#messages?.push(message);
    return this.#messages !== null;
  }

  takeMessages(): readonly ToPage[] {
    const messages = this.#messages ?? [];
    this.#messages = null;
    return messages;
  }
}
