// Puts fog over the text view, with a project store in memory.
import type { FogBlob } from '../../src/core/fog/blob.ts';
import { changedFog } from '../../src/core/fog/change.ts';
import { createTextFog } from '../../src/renderer/text-view/fog/text-fog.ts';
import type { TextView } from '../../src/renderer/text-view/text-view.ts';

/**
 * The map is the store: each change is applied to what it holds for that path, and a test can read
 * there what was saved. The fog needs the view first, so the view receives it afterwards.
 */
export function withFog(view: TextView) {
  const fogs = new Map<string, FogBlob | null>();
  const fog = createTextFog(view, {
    loadFog: async (path) => fogs.get(path) ?? null,
    async changeFog(path, change) {
      fogs.set(path, changedFog(fogs.get(path), change));
      return true;
    },
  });
  view.parts.fog = fog;
  return { fog, fogs };
}
