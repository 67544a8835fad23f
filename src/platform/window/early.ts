/**
 * What reaches a window before its first page listens: answers to what the page is sure to ask, which travel with its
 * document, and messages, which follow once it is there.
 */
import { type AnswersAhead, requestText, type ToPage } from '../../bridge/wire/messages.ts';

export class Early {
  /** Null once a page has them. */
  #answers: (readonly [string, unknown])[] | null = [];
  /** Null once the page listens. */
  #messages: ToPage[] | null = [];

  answer(channel: string, args: readonly unknown[], answer: unknown): void {
    this.#answers?.push([requestText(channel, args), answer]);
  }

  /** A page that crashes before it has run anything of ours loads once more, and needs them again. */
  get answers(): AnswersAhead {
    return this.#answers ?? [];
  }

  /** From now on every page asks for itself. */
  dropAnswers(): void {
    this.#answers = null;
  }

  /** False when the page hears for itself. */
  keep(message: ToPage): boolean {
    this.#messages?.push(message);
    return this.#messages !== null;
  }

  /** For a page that listens now. */
  takeMessages(): readonly ToPage[] {
    this.dropAnswers();
    const messages = this.#messages ?? [];
    this.#messages = null;
    return messages;
  }
}
