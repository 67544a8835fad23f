/** Which voices can be installed, where each comes from, and by what its archive is known to be the right one. */

const VOICE_ENGINE_ID = 'sherpa';

export interface Speaker {
  readonly sid: number;
  readonly name: string;
}

/** Names of files in the voice's folder. */
export interface KokoroFiles {
  readonly model: string;
  readonly voices: string;
  readonly tokens: string;
  readonly dataDir: string;
  /** In the order in which the engine looks a word up. */
  readonly lexicon: readonly string[];
}

/** What is known of a voice, before and after it is installed. */
export interface Voice {
  /** Also the name of its folder. */
  readonly id: string;
  readonly engine: string;
  readonly family: string;
  readonly lang: string;
  readonly name: string;
  /** In Hz. */
  readonly sampleRate: number;
  /** The speaker until a person chooses one. */
  readonly defaultSid: number;
  readonly speakers?: readonly Speaker[];
  /** The checksum of the archive, in lower-case hexadecimal digits. */
  readonly sha256: string;
  readonly kokoro?: KokoroFiles;
}

export interface VoicePackage extends Voice {
  readonly gender?: 'female' | 'male';
  /** The size of the archive. */
  readonly sizeBytes: number;
  readonly archive: string;
  readonly url: string;
  readonly license?: string;
  readonly version?: number;
}

export const BUILTIN_CATALOG: readonly VoicePackage[] = [
  {
    id: 'kokoro-multi-lang-v1_0',
    engine: VOICE_ENGINE_ID,
    family: 'kokoro',
    lang: 'zh-CN',
    name: 'Kokoro 多语言（中英）· fp32',
    gender: 'male',
    sampleRate: 24_000,
    defaultSid: 50,
    sizeBytes: 349_886_476,
    sha256: '60703707bc05ccd48d60e1eb723f38b07d6e474795a0b6a588d7220400e0f7a4',
    archive: 'tar.bz2',
    url: 'https://github.com/k2-fsa/sherpa-onnx/releases/download/tts-models/kokoro-multi-lang-v1_0.tar.bz2',
    license: 'Apache-2.0',
    version: 1,
    speakers: [
      { sid: 45, name: '小北（女）' },
      { sid: 46, name: '小妮（女）' },
      { sid: 47, name: '晓晓（女）' },
      { sid: 48, name: '小伊（女）' },
      { sid: 49, name: '云健（男）' },
      { sid: 50, name: '云希（男·默认）' },
      { sid: 51, name: '云夏（男）' },
    ],
    kokoro: {
      model: 'model.onnx',
      voices: 'voices.bin',
      tokens: 'tokens.txt',
      dataDir: 'espeak-ng-data',
      lexicon: ['lexicon-us-en.txt', 'lexicon-zh.txt'],
    },
  },
];

/** Why nothing should be downloaded for this entry; null for a sound one. */
export function validateVoiceEntry(entry: VoicePackage): string | null {
  const { id, engine, url, sha256, sizeBytes, archive, family, kokoro } = entry;
  if (!id) return '缺少 id';
  if (engine !== VOICE_ENGINE_ID) return `P0 仅支持 ${VOICE_ENGINE_ID} 引擎，收到 ${engine}`;
  if (!url.startsWith('https://')) return '下载地址必须是 https';
  if (!/^[0-9a-f]{64}$/.test(sha256)) return 'sha256 必须是 64 位小写 hex';
  if (!(sizeBytes > 0)) return 'sizeBytes 必须为正数';
  if (archive !== 'tar.bz2') return `P0 仅支持 tar.bz2，收到 ${archive}`;
  if (family === 'kokoro' && !isComplete(kokoro)) return 'kokoro 配置不完整';
  return null;
}

export function isComplete(files: KokoroFiles | undefined): files is KokoroFiles {
  return !!(files?.model && files.voices && files.tokens && files.dataDir);
}

const SAFE_ID_RE = /^[A-Za-z0-9][A-Za-z0-9._-]{0,127}$/;
const WINDOWS_RESERVED_RE = /^(con|prn|aux|nul|com[1-9]|lpt[1-9])(\..*)?$/i;

/** Why no folder may bear this id; null for one that may, on every system. */
export function refusalOfVoiceId(id: string): string | null {
  if (!SAFE_ID_RE.test(id)) return `非法语音 id：${id}`;
  if (WINDOWS_RESERVED_RE.test(id)) return `保留设备名不可用作语音 id：${id}`;
  return null;
}
