/**
 * Answers what a new window's page asks first, while the window is still on its way to the screen: so the first thing that
 * a person sees on the paper is the text, where he left it. What is missing here, or comes too late, the page asks for
 * itself.
 */
import { createMethods } from '../../bridge/api.ts';
import type { WindowIntent } from '../../bridge/families/app.ts';
import type { Handlers } from '../../bridge/handlers.ts';
import type { AppWindow } from '../../platform/types.ts';

/** The file that a window shows first; null for none, and for a comparison. */
export function fileOf(intent: WindowIntent): string | null {
  if (intent.kind === 'file') return intent.path;
  return intent.kind === 'restore' ? intent.filePath : null;
}

export async function answerStart(
  handlers: Pick<Handlers, 'answer'>,
  window: AppWindow,
  intent: WindowIntent,
): Promise<void> {
  const page = createMethods(async (channel, args) => {
    const answer = await handlers.answer(window.page, channel, args);
    window.answerAhead(channel, args, answer);
    return answer;
  });

  await page.prefs.load();
  const path = fileOf(intent);
  if (path !== null) {
    const opened = await page.reopen(path);
    if (opened.error === undefined) {
      const { loadView, loadStyle, loadPosition, loadFog } = page.project;
      await Promise.all([loadView, loadStyle, loadPosition, loadFog].map((ask) => ask(opened.path)));
    }
  }
  // Last, and not at all for what the page opens itself: until then the intent tells others what the window will show.
  if (intent.kind !== 'diff') await page.window.takeIntent();
}
