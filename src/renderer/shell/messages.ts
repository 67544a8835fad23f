/**
 * What the page tells a person in one sentence: in the line under a text, and for all that has no such line in the band at
 * the top. Nobody else writes there. A sentence belongs to whoever says it, who alone takes it back; the next one takes its
 * place, and what was said of a file goes with it.
 */

import type { PageState, StateStore } from './state.ts';

export interface Messages {
  /** An empty text takes back what the owner has said, and leaves alone what others have. */
  say(owner: object, text: string, how?: SayHow): void;
  /** A sentence that goes after some seconds. */
  showStatus(text: string): void;
  /** One that stays until the next: a failure, or work that goes on. */
  keepStatus(text: string): void;
  /** What the open file says of itself while nothing else is said. */
  describeFile(text: string): void;
  /** Why something of it doesn't show; read under the pointer. */
  explainFile(text: string): void;
  /** What a step has led to, for a person who hears the page: everybody else sees it. */
  tellListener(text: string): void;
}

type At = 'line' | 'band';

export interface SayHow {
  /** Goes after some seconds. */
  readonly passes?: boolean;
  /** Where it is seen now, when absent. */
  readonly at?: At;
  /** Only to be read: who listens hears something better. */
  readonly isSilent?: boolean;
  /** What a click on the sentence does. It can be done for as long as the file is open, unless others have the word. */
  readonly action?: MessageAction;
}

interface MessageAction {
  /** What a person reads under the pointer. */
  readonly title: string;
  readonly act: () => void;
}

interface Said extends SayHow {
  readonly owner: object;
  readonly text: string;
}

type Place = Pick<
  HTMLElement,
  'ariaLive' | 'textContent' | 'title' | 'scrollHeight' | 'clientHeight' | 'addEventListener'
> & {
  readonly classList: Pick<DOMTokenList, 'toggle'>;
};

type Places = Readonly<Record<At, Place>> & { readonly heard: Pick<HTMLElement, 'replaceChildren'> };

/** The band is read in passing. */
const PASSES_MS: Readonly<Record<At, number>> = { line: 6000, band: 2400 };
/** After that, what stays in the band shows only when the pointer is near. */
const NEWS_MS = 6000;

export class PageMessages implements Messages {
  readonly #state: PageState;
  readonly #places: Readonly<Record<At, Place>>;
  readonly #heard: Pick<HTMLElement, 'replaceChildren'>;
  readonly #said: Record<At, Said | null> = { line: null, band: null };
  readonly #timers: Partial<Record<At, ReturnType<typeof setTimeout>>> = {};
  #description = '';
  #explanation = '';
  /** What was said last with an action. */
  #offer: Said | null = null;

  constructor({ state, onChange }: Pick<StateStore, 'state' | 'onChange'>, { heard, ...places }: Places) {
    this.#state = state;
    this.#places = places;
    this.#heard = heard;
    onChange(['file'], () => {
      this.#offer = null;
      this.#end('line');
      if (!this.#isComparing) this.#end('band');
    });
    onChange(['over'], () => this.#draw('band'));
    const { line } = places;
    line.addEventListener('click', () => this.#offered?.action?.act());
    // A sentence that the line has no room for can be read to its end.
    line.addEventListener('pointerenter', () => {
      const isFree = !this.#offered && this.#explanation === '';
      if (isFree && isCut(line)) line.title = this.#textAt('line');
    });
  }

  readonly say = (owner: object, text: string, { at = this.#seen, ...how }: SayHow = {}): void => {
    if (this.#offer?.owner === owner) this.#offer = null;
    for (const each of ['line', 'band'] as const) if (this.#said[each]?.owner === owner) this.#end(each);
    if (text === '') return;
    if (!at) {
      this.#state.over?.say?.(text);
      return;
    }
    clearTimeout(this.#timers[at]);
    const said: Said = { owner, text, ...how };
    this.#said[at] = said;
    if (how.action) this.#offer = said;
    this.#draw(at);
    // The band is out of sight while nobody needs it, and who listens would miss it.
    if (at === 'band') this.tellListener(text);
    const { classList } = this.#places[at];
    classList.toggle('just-said', true);
    this.#timers[at] = how.passes
      ? setTimeout(() => this.#end(at), PASSES_MS[at])
      : setTimeout(() => classList.toggle('just-said', false), NEWS_MS);
  };

  readonly showStatus = (text: string): void => this.say({}, text, { passes: true });
  readonly keepStatus = (text: string): void => this.say(this, text);

  readonly describeFile = (text: string): void => {
    if (text === this.#description) return;
    this.#description = text;
    this.#draw('line');
    this.#draw('band');
  };

  readonly explainFile = (text: string): void => {
    if (text === this.#explanation) return;
    this.#explanation = text;
    this.#draw('line');
  };

  /** A new text is heard also when it says the same as the last one. */
  readonly tellListener = (text: string): void => this.#heard.replaceChildren(text);

  get #isComparing(): boolean {
    return this.#state.over?.paths !== undefined;
  }

  /** Undefined while what lies over the file has the word. */
  get #seen(): At | undefined {
    const { file, over } = this.#state;
    if (over?.say) return undefined;
    if (file?.kind === 'text') return 'line';
    return this.#isComparing ? undefined : 'band';
  }

  get #offered(): Said | null {
    const said = this.#said.line;
    return said === null || said === this.#offer ? this.#offer : null;
  }

  #end(at: At): void {
    clearTimeout(this.#timers[at]);
    this.#said[at] = null;
    this.#draw(at);
    this.#places[at].classList.toggle('just-said', false);
  }

  #textAt(at: At): string {
    const isOfText = this.#state.file?.kind === 'text';
    const isDescribed = at === 'line' ? isOfText : !isOfText && !this.#isComparing;
    return this.#said[at]?.text ?? (isDescribed ? this.#description : '');
  }

  #draw(at: At): void {
    const place = this.#places[at];
    place.ariaLive = this.#said[at]?.isSilent ? 'off' : null;
    place.textContent = this.#textAt(at);
    if (at === 'band') return;
    place.classList.toggle('clickable', this.#offered !== null);
    place.title = this.#offered?.action?.title ?? this.#explanation;
  }
}

/** In every sentence, letters reach a little over their line. */
const isCut = ({ scrollHeight, clientHeight }: Place): boolean => scrollHeight > 1.3 * clientHeight;
