import { resolveAsrSdkAssetUrls } from '#platform/audio/assets.ts';
import { waitAtMost, withDeadline } from '#shared/async/deadline.ts';
import { OneShot } from '#shared/async/one-shot.ts';
import { createBrowserPlatform } from './browser-platform.ts';
import { CaptureFault } from './capture-fault.ts';
import type { PcmCapture, PcmCaptureOptions } from './types.ts';

const sampleRate = 16_000;
const openTimeoutMs = 5000;
const lastBlockTimeoutMs = 500;
// A worklet serves one capture only, so its messages need no further identity.
const ids = { operationId: 'dictation', sessionId: 'dictation' };

type WorkletMessage =
  | { type: 'format' | 'opened' | 'barrier' }
  | { type: 'block'; sequence: number; frames: number; buffers: [ArrayBuffer] }
  | { type: 'fault'; code: 'SDK_BACKPRESSURE' | 'SDK_RECORDER_ERROR' };

/**
 * Captures the microphone as 16 kHz mono samples, for as long as the user speaks. Rejects with the browser's own
 * error if it grants no microphone: "NotAllowedError" without permission, "NotFoundError" without a device.
 */
export async function startPcmCapture(
  options: PcmCaptureOptions,
  platform = createBrowserPlatform(options),
): Promise<PcmCapture> {
  // The browser resamples. All three start in the user's click, which the permission and the context need.
  const context = platform.context(sampleRate);
  const media = platform.media();
  const prepared = Promise.all([
    context.resume(),
    context.audioWorklet.addModule(resolveAsrSdkAssetUrls().worklet.href),
  ]);
  prepared.catch(() => {});
  try {
    // The user may take any time to allow the microphone.
    const stream = await media;
    // Without a click or a key in this page before, the context never resumes.
    await withDeadline(openTimeoutMs, () => prepared, { what: 'Starting the audio context' });
    const node = platform.node(context, undefined, true);
    const capture = new OpenCapture(options, stream, context, node);
    await capture.open();
    return capture;
  } catch (error) {
    media.then(stopTracks, () => {});
    void context.close();
    throw error;
  }
}

class OpenCapture implements PcmCapture {
  readonly stream: MediaStream;
  readonly #options: PcmCaptureOptions;
  readonly #context: AudioContext;
  readonly #node: AudioWorkletNode;
  readonly #format = new OneShot();
  readonly #ended = new OneShot();
  #stopping: Promise<void> | undefined;
  #isOpen = false;
  #isReleased = false;

  constructor(
    options: PcmCaptureOptions,
    stream: MediaStream,
    context: AudioContext,
    node: AudioWorkletNode,
  ) {
    this.#options = options;
    this.stream = stream;
    this.#context = context;
    this.#node = node;
  }

  async open(): Promise<void> {
    const node = this.#node;
    node.channelCount = 1;
    node.channelCountMode = 'explicit';
    node.port.onmessage = ({ data }: MessageEvent<WorkletMessage>) => this.#receive(data);
    const disconnect = (): void => this.#fail(new CaptureFault('MICROPHONE_DISCONNECTED'));
    node.addEventListener('processorerror', () => this.#fail(new CaptureFault()));
    // The system can also stop the sound and leave the microphone connected.
    this.#context.addEventListener('statechange', () => {
      if (this.#context.state !== 'running') disconnect();
    });
    for (const track of this.stream.getTracks()) track.addEventListener('ended', disconnect);
    // The browser processes only what leads to an output. The node's own output is silent.
    this.#context
      .createMediaStreamSource(this.stream)
      .connect(node)
      .connect(this.#context.destination);
    await withDeadline(openTimeoutMs, () => this.#format.promise, {
      what: 'Opening the microphone',
    });
    node.port.postMessage({ type: 'open', ...ids });
    this.#isOpen = true;
  }

  stop(): Promise<void> {
    this.#stopping ??= this.#finish();
    return this.#stopping;
  }

  cancel(): void {
    if (this.#isReleased) return;
    this.#isReleased = true;
    this.#node.port.close();
    this.#node.disconnect();
    stopTracks(this.stream);
    void this.#context.close();
    this.#ended.resolve();
  }

  async #finish(): Promise<void> {
    if (this.#isReleased) return;
    this.#node.port.postMessage({ type: 'close', ...ids });
    await waitAtMost(lastBlockTimeoutMs, this.#ended.promise);
    this.cancel();
  }

  #fail(error: CaptureFault): void {
    this.#format.reject(error);
    if (!this.#isOpen || this.#stopping || this.#isReleased) return;
    void this.stop().then(() => this.#options.onFailure(error));
  }

  #receive(message: WorkletMessage): void {
    if (message.type === 'format') this.#format.resolve();
    else if (message.type === 'block') this.#passOn(message);
    else if (message.type === 'barrier') this.#ended.resolve();
    else if (message.type === 'fault') {
      this.#ended.resolve();
      this.#fail(new CaptureFault(message.code));
    }
  }

  #passOn({ sequence, frames, buffers }: Extract<WorkletMessage, { type: 'block' }>): void {
    if (this.#isReleased) return;
    const heard = new Float32Array(buffers[0], 0, frames);
    const samples = new Int16Array(frames);
    let power = 0;
    for (let index = 0; index < frames; index += 1) {
      const value = Math.max(-1, Math.min(1, heard[index]!));
      samples[index] = Math.round(value * (value < 0 ? 32_768 : 32_767));
      power += value * value;
    }
    this.#node.port.postMessage({ type: 'return', sequence, buffers, ...ids }, buffers);
    this.#options.onSamples(samples);
    this.#options.onLevel?.(Math.sqrt(power / frames));
  }
}

function stopTracks(stream: MediaStream): void {
  for (const track of stream.getTracks()) track.stop();
}
