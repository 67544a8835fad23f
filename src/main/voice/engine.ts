/**
 * Answers the pages' requests with the speech engine, which holds one voice at a time. What the engine can't take ends
 * its whole process, so a text reaches it only in a form that it can speak.
 */

import { existsSync } from 'node:fs';
import path from 'node:path';
import sherpa, { type OfflineTts } from 'sherpa-onnx-node';
import type { FromEngine, ToEngine, VoiceManifest } from '../../bridge/families/voices.ts';
import { messageOf } from '../../core/app/faults.ts';
import { speakable } from '../../core/voice/speakable.ts';
import { buildTtsConfig, defaultSidOf, RULE_FILES } from './engine-config.ts';
import { voiceDirOf } from './voice-store.ts';

/** The length of the pauses at commas and full stops, as a share of those that the voice makes. */
const SILENCE_SCALE = 0.2;

type Load = Extract<ToEngine, { readonly type: 'load' }>;
type Synth = Extract<ToEngine, { readonly type: 'synth' }>;

/** The engine says only to its log why it can't read a voice. */
const UNREADABLE = '语音包不完整或已损坏，请在设置的「离线语音库」里删除后重新下载';

export function createEngine(voicesDir: string): (request: ToEngine) => FromEngine {
  let current: { readonly manifest: VoiceManifest; readonly tts: OfflineTts } | null = null;

  function ensureModel({ manifest, numThreads }: Load): FromEngine {
    if (current?.manifest.id !== manifest.id) {
      const started = performance.now();
      const folder = voiceDirOf(voicesDir, manifest.id);
      current = null;
      // The engine frees the last voice's memory only with the object.
      globalThis.gc?.();
      current = { manifest, tts: openVoice(folder, manifest, numThreads) };
      const ms = Math.round(performance.now() - started);
      console.log(`[tts-worker] model loaded ${ms}ms id=${manifest.id} sr=${current.tts.sampleRate}`);
    }
    return { type: 'loaded', ok: true, id: manifest.id, sampleRate: current.tts.sampleRate };
  }

  function synthesize({ ref, text, sid, speed }: Synth): FromEngine {
    if (!current) throw new Error('引擎尚未加载');
    const { tts, manifest } = current;
    const { sampleRate } = tts;
    const spoken = speakable(text);
    if (!/[\p{L}\p{N}]/u.test(spoken)) {
      return { type: 'pcm', ref, samples: new Float32Array(), sampleRate, synthMs: 0 };
    }
    const started = performance.now();
    const { samples } = tts.generate({
      text: spoken,
      enableExternalBuffer: false,
      generationConfig: {
        sid: defaultSidOf(manifest, sid),
        speed: speed > 0 ? speed : 1,
        silenceScale: SILENCE_SCALE,
      },
    });
    return { type: 'pcm', ref, samples, sampleRate, synthMs: performance.now() - started };
  }

  function openVoice(folder: string, manifest: VoiceManifest, numThreads: number): OfflineTts {
    const hasRules = RULE_FILES.every((name) => existsSync(path.join(folder, name)));
    const config = buildTtsConfig(manifest, numThreads, hasRules);
    try {
      // A path with a comma, or in letters that the system's own code page lacks, would not lead to the files.
      process.chdir(folder);
      return new sherpa.OfflineTts(config);
    } catch {
      throw new Error(UNREADABLE);
    } finally {
      // Windows removes no folder in which a process stands.
      process.chdir(voicesDir);
    }
  }

  return (request) => {
    try {
      return request.type === 'load' ? ensureModel(request) : synthesize(request);
    } catch (error) {
      const message = messageOf(error);
      return request.type === 'load'
        ? { type: 'loaded', ok: false, error: message }
        : { type: 'error', ref: request.ref, message };
    }
  };
}
