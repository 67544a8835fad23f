/**
 * The voices of the settings: to download, to choose, to remove. One is installed at a time, whichever window asked for it,
 * and every window shows how far it is.
 */

import type { KoviReader } from '../../bridge/api.ts';
import type {
  InstallEvent,
  InstalledSnapshot,
  InstallPhase,
  InstallSnapshot,
  VoicePackage,
} from '../../bridge/families/voices.ts';
import { mayFail, messageOf } from '../../core/app/faults.ts';
import { element } from '../dom/element.ts';

export interface VoicesList {
  draw(): Promise<void>;
  follow(event: InstallEvent): void;
}

const PHASE_TEXT: Readonly<Record<InstallPhase, string>> = {
  downloading: '下载中',
  verifying: '校验中',
  extracting: '解压中',
};

const MEGABYTE = 1_048_576;

type Repaint = (install: InstallSnapshot) => void;

/** `onInstalled`: other voices can be chosen now. */
export function createVoicesList(
  host: HTMLElement,
  voices: KoviReader['voices'],
  onInstalled: () => Promise<void>,
): VoicesList {
  // The last known state of installing, replaced by draw and by follow. Each row is painted from
  // it, so a new list starts with the progress already made.
  let install: InstallSnapshot = { active: null, errors: {}, lastInstalledId: null };
  // One for each row of the list now shown; a new draw replaces them together with the rows.
  let repaints: readonly Repaint[] = [];
  // The number of the newest draw. If draw 2 begins while draw 1 still waits, draw 1 finds 2 here
  // and leaves the list alone.
  let latest = 0;

  async function draw(): Promise<void> {
    const drawing = ++latest;
    // If one of the three requests fails, the whole answer is null and the list stays as it was.
    const answers = await Promise.all([voices.catalog(), voices.installed(), voices.status()]).catch(
      () => null,
    );
    // Only the last one asked for shows: an old answer may come late.
    if (!answers || drawing !== latest) return;
    const [{ catalog }, installed, status] = answers;
    install = status;
    const items = catalog.map((voice) => drawVoice(voice, installed));
    repaints = items.map(({ repaint }) => repaint);
    host.replaceChildren(...items.map(({ item }) => item));
    repaint();
  }

  const repaint = () => {
    for (const each of repaints) each(install);
  };

  // An installed voice gets buttons to choose or remove it and never changes in place. Any other
  // gets a download button, and a repaint that follows the state of installing.
  function drawVoice(voice: VoicePackage, { installed, defaultId }: InstalledSnapshot) {
    const { id, sizeBytes } = voice;
    const isInstalled = installed.some((each) => each.id === id);
    // Rounded to whole units of 1,048,576 bytes, so 157,286,400 bytes are shown as 150 MB.
    const size = `${Math.round(sizeBytes / MEGABYTE)} MB`;
    const isDefault = id === defaultId;
    const about = isInstalled ? `已安装 · ${size}${isDefault ? ' · 默认' : ''}` : `${size} · 下载后离线使用`;
    const failure = element('p', { className: 'voice-error', role: 'alert' });
    const meta = element(
      'div',
      { className: 'voice-meta' },
      element('p', { className: 'voice-name' }, voice.name.replace(/\s*·\s*fp32/i, '')),
      element('p', { className: 'voice-sub' }, about),
      failure,
    );
    const actions = element('div', { className: 'voice-actions' });
    const item = element('div', { className: 'voice-item' }, meta, actions);
    item.dataset.voiceId = id;
    if (isInstalled) {
      // The request is already under way when it comes in here; onInstalled waits for it, so what
      // it reads anew includes the change.
      const change = (work: Promise<unknown>) => void work.catch(mayFail).then(onInstalled);
      actions.append(
        button(isDefault ? '当前默认' : '设为默认', () => change(voices.setDefault(id)), {
          disabled: isDefault,
        }),
        button('删除', () => change(voices.remove(id))),
      );
      failure.hidden = true;
      return { item, repaint: () => {} };
    }

    const get = button('下载', () => void download(), { className: 'voice-get primary' });
    const progress = element('span', { className: 'voice-prog', role: 'status' });
    actions.append(progress, get);
    async function download(): Promise<void> {
      // Set at once, before any event tells of the install, so a second press can't ask for it
      // again.
      get.disabled = true;
      get.textContent = '下载中';
      const reply = await voices
        .install(id)
        .catch((error) => ({ ok: false as const, error: messageOf(error) }));
      // What went wrong stands in the state that every window gets, unless the request itself has failed.
      if (!reply.ok && !('code' in reply)) tellFailure(reply.error);
    }
    function tellFailure(message: string | undefined): void {
      failure.hidden = message === undefined;
      failure.textContent = message === undefined ? '' : `失败：${message}`;
    }
    // Paints one row from the state shared by all. While one voice is at a ratio of 0.42, its row
    // shows 42% and the rows of the others say that another is being downloaded.
    const repaintItem: Repaint = ({ active, errors }) => {
      const isThis = active?.id === id;
      // One install at a time: while any is active, the download buttons of all rows are disabled.
      get.disabled = active !== null;
      get.textContent = isThis ? '下载中' : '下载';
      progress.textContent = isThis ? progressOf(active) : active ? '其他语音下载中' : '';
      // Without an error for this voice the message is emptied and hidden, so an old failure goes
      // once the state no longer holds it.
      tellFailure(errors[id]?.message);
    };
    return { item, repaint: repaintItem };
  }

  return {
    draw,
    // The kind of event is split off; what remains is the whole state, which replaces the old one
    // rather than being merged into it.
    follow({ event, ...state }) {
      install = state;
      // A repaint can't turn a download row into one with the buttons of an installed voice, so
      // this event is handed to onInstalled instead.
      if (event === 'installed') void onInstalled();
      // In place: a list built anew several times a second would take the keyboard from its buttons.
      else repaint();
    },
  };
}

function progressOf({ phase, ratio }: NonNullable<InstallSnapshot['active']>): string {
  // Only downloading shows a share, rounded: a ratio of 0.426 gives 43%. The other phases show
  // their name.
  return phase === 'downloading' ? `${Math.round(ratio * 100)}%` : PHASE_TEXT[phase];
}

function button(
  label: string,
  act: () => void,
  properties: { readonly className?: string; readonly disabled?: boolean } = {},
): HTMLButtonElement {
  const made = element('button', { type: 'button', ...properties }, label);
  made.addEventListener('click', act);
  return made;
}
