/** The part of the speech engine that is used. */
declare module 'sherpa-onnx-node' {
  export interface TtsConfig {
    readonly model: {
      readonly kokoro: {
        readonly model: string;
        readonly voices: string;
        readonly tokens: string;
        /** Divided by commas. */
        readonly lexicon: string;
      };
      readonly numThreads: number;
      readonly provider: 'cpu';
      readonly debug: boolean;
    };
    readonly maxNumSentences: number;
    /** Divided by commas. */
    readonly ruleFsts?: string;
  }

  export class OfflineTts {
    constructor(config: TtsConfig);
    readonly sampleRate: number;
    generate(request: {
      readonly text: string;
      readonly enableExternalBuffer: boolean;
      /** Without it a text that has no sound ends the process. */
      readonly generationConfig: {
        readonly sid: number;
        readonly speed: number;
        readonly silenceScale: number;
      };
    }): { readonly samples: Float32Array; readonly sampleRate: number };
  }

  const engine: { readonly OfflineTts: typeof OfflineTts };
  export default engine;
}
