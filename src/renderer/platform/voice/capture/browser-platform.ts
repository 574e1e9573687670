import type { BrowserPlatform } from './types.ts';

/** Returns the browser's own microphone and audio threads. A chosen device that is gone gives way to the default one. */
export function createBrowserPlatform({ deviceId }: { deviceId?: string } = {}): BrowserPlatform {
  return {
    context: (rate) => new AudioContext(rate === undefined ? {} : { sampleRate: rate }),
    media: () =>
      navigator.mediaDevices.getUserMedia({
        audio: {
          channelCount: { ideal: 1 },
          echoCancellation: false,
          noiseSuppression: false,
          autoGainControl: false,
          ...(deviceId ? { deviceId: { ideal: deviceId } } : {}),
        },
      }),
    worker: (url) => new Worker(url, { type: 'module' }),
    node: (context, capture, isEndless) =>
      new AudioWorkletNode(context, 'asr-capture-v1', {
        numberOfInputs: 1,
        numberOfOutputs: 1,
        outputChannelCount: [1],
        processorOptions: { capture, isEndless },
      }),
  };
}

/**
 * Has the browser start its audio process, which takes a fifth of a second, before the user presses the button. Opens
 * no device.
 */
export function warmUpAudio(): void {
  navigator.mediaDevices.enumerateDevices().catch(() => {});
}
