/**
 * Reads the open file aloud: with the sentence heard marked and in view, and its place kept. It goes on while the same file
 * is read anew, and ends when the window shows something else.
 */

import type { KoviReader } from '../../bridge/api.ts';
import type { InstallEvent } from '../../bridge/families/voices.ts';
import { mayFail, messageOf } from '../../core/app/faults.ts';
import { BEFORE_WORDS } from '../../core/voice/speakable.ts';
import type { FilePage } from '../shell/file-page.ts';
import type { Book, OpenFile, TextFile } from '../shell/open-file.ts';
import type { TextViews } from '../shell/text-mode/text-page.ts';
import { AudioOutput } from './audio-output.ts';
import { canNarrate } from './can-narrate.ts';
import { requestTtsPort } from './engine-port.ts';
import { bindMediaKeys, showPlayback } from './media-keys.ts';
import type { Narrated } from './narrated.ts';
import { narrateBook } from './narrated-book.ts';
import { narrateText } from './narrated-text.ts';
import { createNarrationBar } from './narration-bar.ts';
import { NARRATE_STATE, type NarrateState, NarrationController } from './narration-controller.ts';
import { createReadingPlace } from './narration-place.ts';
import { createPositionRow } from './position-row.ts';
import { createSentenceMark } from './sentence-mark.ts';
import { createSpeakingTurn } from './speaking-turn.ts';
import { SpeechEngine } from './speech-engine.ts';
import { createVoiceChoice } from './voice-choice.ts';
import { createVoiceSettings } from './voice-settings.ts';
import { createVoicesList } from './voices-list.ts';

export type NarrationPage = FilePage & { readonly text: TextViews };

export interface NarrationUi {
  /** Begins to read, pauses, or goes on, as a person asked for in that moment. */
  toggle(asked: number): void;
  /** The window shows something else, or the same file read anew. */
  follow(file: OpenFile | null, isSame: boolean): void;
  /** The pages of the settings are about to show. */
  refreshNarrationSettings(): Promise<void>;
}

/** What is read aloud, from the first press to the last sentence. */
interface Narration {
  /** Another object once the file was read anew. */
  file: OpenFile;
  /**
   * Replaced together with `file`, while the controller and its sound go on.
   */
  narrated: Narrated;
  readonly controller: NarrationController;
}

const NO_VOICE = '还没有语音包，点这里下载';
const INSTALLED = '语音包已装好，点这里开始朗读';
const NOT_INSTALLED = '语音包没有下载成功，点这里查看原因';
const { PLAYING, PAUSED, LOADING, DONE, ERROR } = NARRATE_STATE;

export function createNarrationUi(page: NarrationPage): NarrationUi {
  const { state, koviReader } = page;
  const { voices } = koviReader;
  const choice = createVoiceChoice(koviReader);
  const mark = createSentenceMark();
  const bar = createNarrationBar({
    play: press,
    // The buttons are bound once, and look up `narration` when pressed, so they reach whichever
    // reading is under way then.
    stop: () => narration?.controller.stop(),
    next: () => narration?.controller.next(),
    prev: () => narration?.controller.prev(),
    choose: () => page.commands.run('help.narration'),
  });
  const place = createReadingPlace(voices);
  const positionRow = createPositionRow({ ...page, isNarrating, place });
  const settings = createVoiceSettings(page.elements, choice, applyChoice);
  const list = createVoicesList(page.elements['narration-voices'], voices, refreshNarrationSettings);
  koviReader.on('voice:install-state', (state) => {
    list.follow(state);
    tellInstalled(state);
  });

  const openVoices = () => page.commands.run('help.voices');

  let narration: Narration | null = null;
  // Covers the waits in `start` before `narration` is set, when a second press would find no
  // active controller and start another reading.
  let isStarting = false;
  const turn = createSpeakingTurn(() => narration?.controller.pause());

  function isNarrating(): boolean {
    return narration?.controller.active ?? false;
  }

  function press(): void {
    toggle(Date.now());
  }

  // While the voice loads the controller is active but neither playing nor paused, so a press does
  // nothing. After an end or an error it starts afresh.
  function toggle(asked: number): void {
    const controller = narration?.controller;
    if (controller?.state === PLAYING) controller.pause();
    else if (controller?.state === PAUSED) controller.resume();
    else if (!controller?.active) void start(asked);
  }

  async function start(asked: number): Promise<void> {
    const { file } = state;
    if (!canNarrate(file) || state.over || isStarting) return;
    isStarting = true;
    try {
      const narrated = narratedOf(file, page);
      const refusal = narrated.refusal();
      if (refusal !== null) return bar.hint(refusal);
      await choice.refresh();
      // The file may have been closed during the wait. The same is asked again after the stored
      // place has been fetched.
      if (file.closed.aborted) return;
      if (!choice.manifest) {
        bar.hint(NO_VOICE, openVoices);
        return openVoices();
      }
      const source = await place.sourceFor(file, narrated);
      if (file.closed.aborted) return;
      const controller = createController(new SpeechEngine(engineLine(voices), choice.manifest));
      // Has to be set before the controller starts, since its callbacks read the file and its text
      // from here.
      narration = { file, narrated, controller };
      if (koviReader.testMode) Object.assign(window, { __narration: controller });
      bindMediaKeys({
        // `press` toggles, so without the check a play key would pause what is already playing.
        play: () => controller.state !== PLAYING && press(),
        pause: () => controller.pause(),
        nexttrack: () => controller.next(),
        previoustrack: () => controller.prev(),
      });
      applyChoice();
      mark.follow(narrated);
      turn.ask(asked);
      // Not awaited: it lasts until the last sentence is spoken. Its failures arrive as the error
      // state in `showState`, not in the `catch` below.
      void controller.start(source);
    } catch (error) {
      bar.hint(messageOf(error));
    } finally {
      isStarting = false;
    }
  }

  /** A voice takes minutes to come, and the person reads on meanwhile. */
  function tellInstalled({ event }: InstallEvent): void {
    // A hint would take the place of the sentence shown in the bar while something is read.
    if (!canNarrate(state.file) || isNarrating()) return;
    if (event === 'installed') bar.hint(INSTALLED, press);
    if (event === 'failed') bar.hint(NOT_INSTALLED, openVoices);
  }

  function createController(engine: SpeechEngine): NarrationController {
    return new NarrationController({
      engine,
      makeAudio: () => new AudioOutput(),
      sid: choice.sid,
      speed: choice.speed,
      // Looked up at each step, not kept: after the file is read anew, steps take their sentences
      // from the new object.
      sourceFrom: (unit) => narration!.narrated.sourceFrom(unit),
      sourceAfter: (unit) => narration!.narrated.sourceAfter(unit),
      // A null unit comes after each end. It takes the mark away but leaves the stored place as it
      // is.
      onUnit(unit) {
        mark.show(unit);
        if (!unit) return;
        const { file, narrated } = narration!;
        narrated.clearFog(unit);
        // Changes just what the bar shows; the unit keeps its text, to which its columns belong.
        bar.say(unit.text.replace(BEFORE_WORDS, ''));
        place.reached(file, narrated.placeOf(unit));
      },
      shareOnPage: mark.shareOnPage,
      onPageEnd: mark.turnPage,
      onState: showState,
    });
  }

  // The bar is told the state before any hint, because `show` hides it when nothing is read and
  // decides whether a hint goes by itself. The loading hint therefore stays until the first
  // sentence replaces it, while the one at the end goes after eight seconds.
  function showState(next: NarrateState, error?: string): void {
    bar.show(next);
    showPlayback(next);
    turn.follow(next);
    if (next === PLAYING) mark.expect();
    if (next === LOADING) bar.hint('正在准备朗读…');
    if (isNarrating()) return;
    // Heard to the end, it begins at its beginning the next time.
    if (next === DONE) place.reached(narration!.file, narration!.narrated.beginning);
    // Reached when idle, done or failed. It writes the last place at once, which `reached` may
    // have held back because another save was less than four seconds ago.
    place.save();
    if (next === DONE) bar.hint('已读完');
    if (next === ERROR) bar.hint(error || '朗读出错');
  }

  /** From the next sentence that is spoken. */
  function applyChoice(): void {
    // The bar is described even when nothing is read. A running controller uses the new values for
    // the next sentence it speaks; those already waiting keep the old ones.
    bar.describe(choice.describe());
    if (!narration) return;
    narration.controller.speed = choice.speed;
    narration.controller.sid = choice.sid;
  }

  async function refreshNarrationSettings(): Promise<void> {
    void positionRow.refresh();
    // The choice has to be fresh before the settings and the bar are drawn from it. The position
    // row is not waited for.
    await choice.refresh();
    settings.draw();
    bar.describe(choice.describe());
    await list.draw();
  }

  // The same file read anew is a new object. Both it and its text are exchanged, so that places
  // are from then on kept under the new object, and the voice is not interrupted.
  function follow(file: OpenFile | null, isSame: boolean): void {
    if (narration && canNarrate(file) && isSame && isNarrating()) {
      narration.file = file;
      narration.narrated = narratedOf(file, page);
      mark.follow(narration.narrated);
      return;
    }
    // The stop comes first: through `showState` it saves the place while `narration` is still set.
    // Only then may the unsaved place be forgotten.
    narration?.controller.stop();
    narration = null;
    // What lies over the file may change its lines.
    place.forgetUnsaved();
  }

  addEventListener('beforeunload', place.save);
  // A click on a sentence goes on there; one that selects, or presses something in the text, does only that.
  page.elements.stage.addEventListener('click', (event) => {
    const { target, clientX, clientY, defaultPrevented } = event;
    const isInText = target instanceof Element && narration?.narrated.host.contains(target);
    if (!isInText || defaultPrevented || !isNarrating() || target.closest('a, button')) return;
    // A click that ends a selection leaves it not collapsed, and no source is asked for. A point
    // without a sentence gives null, and reading goes on where it was.
    const source =
      document.getSelection()?.isCollapsed && narration!.narrated.sourceAtPoint(clientX, clientY);
    // During a pause this also takes up reading again, since `jump` sets the state back to
    // playing.
    if (source) void narration!.controller.jump(source);
  });

  return { toggle, follow, refreshNarrationSettings };
}

function narratedOf(file: TextFile | Book, { text, koviReader }: NarrationPage): Narrated {
  return file.kind === 'text' ? narrateText(text, file.path, koviReader.bigfile) : narrateBook(file.reader);
}

const engineLine = (voices: KoviReader['voices']) => ({
  request: () => requestTtsPort(voices),
  // Returns at once; a failed release goes to `mayFail` and does not hold up the end of reading.
  giveBack: () => void voices.releaseEngine().catch(mayFail),
});
