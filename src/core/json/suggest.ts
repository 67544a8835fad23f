/** The offer that fits a detected shape: format what reads as JSON, mark the fault in what does not. */

import { type DetectOptions, detectJsonShape, type JsonShape, type JsonShapeDetection } from './detect.ts';

export interface JsonSuggestion {
  readonly show: boolean;
  readonly action: 'format' | 'lint' | 'none';
  readonly text: string;
  readonly reason: string;
  /**
   * Null when no detection ran; a detection that leads to no offer is still handed back here.
   */
  readonly detect: JsonShapeDetection | null;
}

export interface SuggestOptions extends DetectOptions {
  readonly sampleLines?: readonly string[];
  /** The current value of the JSON option. */
  readonly currentJson?: string;
  readonly dismissed?: boolean;
}

const FORMAT_OFFERS: Partial<Record<JsonShape, string>> = {
  whole: '这是一个 JSON · 格式化显示',
  lines: '每行一个 JSON · 格式化显示',
  embedded: '行内含 JSON · 格式化显示',
};

export function suggestJson({
  sampleLines = [],
  currentJson = 'off',
  dismissed = false,
  ...options
}: SuggestOptions): JsonSuggestion {
  const nothing = { show: false, action: 'none', text: '', reason: '', detect: null } as const;
  // These tests come before detection, so a dismissed offer, a JSON option other than "off" or an
  // empty sample costs no parsing and leaves `detect` null.
  if (dismissed || currentJson !== 'off' || sampleLines.length === 0) return nothing;
  const detect = detectJsonShape(sampleLines, options);
  const { shape, confident, valid, strictError, reason } = detect;
  if (shape === 'none' || !confident) return { ...nothing, detect };
  const offer = (action: 'format' | 'lint', text: string) => ({ show: true, action, text, reason, detect });
  if (shape === 'invalid') {
    return offer(
      'lint',
      strictError ? `JSON 第 ${strictError.line} 行有问题 · 标出位置` : '像是 JSON 但有语法错误 · 标出位置',
    );
  }
  if (valid === false && strictError) {
    return offer('lint', `JSON 第 ${strictError.line} 行不符合标准写法 · 标出位置`);
  }
  // The table is partial, so a shape without an entry gets the general wording.
  return offer('format', FORMAT_OFFERS[shape] ?? '可格式化为 JSON');
}
