/** How the speech engine is set up for a voice. All names are relative to the voice's folder, where the engine loads. */

import type { TtsConfig } from 'sherpa-onnx-node';
import type { VoiceManifest } from '../../bridge/families/voices.ts';
import { isComplete } from '../../core/voice/catalog.ts';

/** Read out dates, telephone numbers and numbers, which the engine passes over without them. */
export const RULE_FILES = ['date-zh.fst', 'phone-zh.fst', 'number-zh.fst'] as const;

export function buildTtsConfig(manifest: VoiceManifest, numThreads: number, hasRules: boolean): TtsConfig {
  const { family, kokoro } = manifest;
  if (family !== 'kokoro') throw new Error(`暂不支持的引擎族：${family}`);
  if (!isComplete(kokoro)) throw new Error('kokoro 语音清单缺少必要文件配置');
  const { model, voices, tokens, lexicon } = kokoro;
  return {
    model: {
      kokoro: { model, voices, tokens, lexicon: lexicon.join() },
      numThreads: Math.min(8, Math.max(1, Number(numThreads) || 2)),
      provider: 'cpu',
      debug: false,
    },
    maxNumSentences: 1,
    ...(hasRules && { ruleFsts: RULE_FILES.join() }),
  };
}

/** The speaker asked for, else the voice's own. */
export function defaultSidOf({ defaultSid }: VoiceManifest, override: unknown): number {
  const sid = Number(override ?? Number.NaN);
  return Number.isInteger(sid) && sid >= 0 ? sid : Number(defaultSid) || 0;
}
