/** Hands the speech engine's port to the page's code, which takes it from a window message. */
export function relaySpeechPort(channel: string, port: MessagePort): void {
  if (channel === 'voice:tts-port') window.postMessage({ __koviTtsPort: true }, location.origin, [port]);
}
