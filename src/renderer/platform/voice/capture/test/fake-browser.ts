import { onTestFinished, vi } from 'vitest';
import { loadTestCodecs } from '#platform/audio/test/codecs.ts';
import type { AudioWorkerCommand } from '#platform/audio/types.ts';
import { createWorkerHandler } from '#platform/audio/worker/handler.ts';
import type { BrowserPlatform, WorkletCapture } from '../types.ts';

const quantum = 128;

let processorPort: MessagePort;
Object.assign(globalThis, {
  AudioWorkletProcessor: class {
    readonly port = processorPort;
  },
  registerProcessor: () => {},
});
const { AsrCaptureProcessor } = await import('../capture-processor.ts');

/** Runs the real worklet and the real encoder, on sound that tests provide. */
export class FakeBrowser implements BrowserPlatform {
  readonly track = new FakeTrack();
  readonly audioContext: FakeContext;
  /** Set to refuse the microphone. */
  refusal: Error | undefined;
  /** Resolves once the recorder has connected the microphone. */
  readonly connected: Promise<FakeNode>;
  #connect!: (node: FakeNode) => void;

  constructor(rate = 48_000) {
    this.audioContext = new FakeContext(rate);
    this.connected = new Promise((resolve) => (this.#connect = resolve));
  }

  readonly context = (): AudioContext => this.audioContext as unknown as AudioContext;

  readonly media = async (): Promise<MediaStream> => {
    if (this.refusal) throw this.refusal;
    return { getTracks: () => [this.track] } as unknown as MediaStream;
  };

  createWorker = (): object => new EncodingWorker();
  readonly worker = (): Worker => this.createWorker() as Worker;

  readonly node = (
    context: AudioContext,
    capture?: WorkletCapture,
    isEndless?: boolean,
  ): AudioWorkletNode => {
    const node = new FakeNode(context.sampleRate, { capture, isEndless });
    this.#connect(node);
    return node as unknown as AudioWorkletNode;
  };
}

/** Gives the page a microphone until the test ends. */
export function installMicrophone() {
  const browser = new FakeBrowser(16_000);
  const getUserMedia = vi.fn<typeof browser.media>(browser.media);
  vi.stubGlobal('AudioContext', function AudioContext() {
    return browser.audioContext;
  });
  vi.stubGlobal('AudioWorkletNode', function AudioWorkletNode(context: AudioContext) {
    return browser.node(context, undefined, true);
  });
  const mediaDevices = { getUserMedia, enumerateDevices: async () => [] };
  Object.defineProperty(navigator, 'mediaDevices', { value: mediaDevices, configurable: true });
  onTestFinished(() => {
    vi.unstubAllGlobals();
    Reflect.deleteProperty(navigator, 'mediaDevices');
  });
  return Object.assign(browser, { getUserMedia });
}

class FakeTrack extends EventTarget {
  readyState = 'live';

  stop(): void {
    this.readyState = 'ended';
  }

  unplug(): void {
    this.stop();
    this.dispatchEvent(new Event('ended'));
  }
}

class FakeContext extends EventTarget {
  state = 'suspended';
  readonly sampleRate: number;
  readonly audioWorklet = { addModule: async () => {} };
  readonly destination = new FakePart();

  constructor(sampleRate: number) {
    super();
    this.sampleRate = sampleRate;
  }

  async resume(): Promise<void> {
    this.state = 'running';
  }

  async close(): Promise<void> {
    if (this.state === 'closed') throw new Error('The context is closed already');
    this.state = 'closed';
  }

  createMediaStreamSource = (): FakePart => new FakePart();
  createGain = (): FakePart => new FakePart();
  createAnalyser = (): FakePart => new FakePart();
}

class FakePart extends EventTarget {
  readonly gain = { value: 1 };

  connect<Next>(next: Next): Next {
    return next;
  }

  disconnect(): void {}

  getFloatTimeDomainData(): void {}
}

export class FakeNode extends FakePart {
  readonly port: MessagePort;
  readonly #rate: number;
  readonly #processor: InstanceType<typeof AsrCaptureProcessor>;

  constructor(rate: number, processorOptions: { capture?: WorkletCapture; isEndless?: boolean }) {
    super();
    const { port1, port2 } = new MessageChannel();
    this.port = port1;
    this.#rate = rate;
    processorPort = port2;
    Object.assign(globalThis, { sampleRate: rate });
    this.#processor = new AsrCaptureProcessor({ processorOptions });
  }

  /** Has the worklet process sound, one array for each channel. */
  hear(...channels: Float32Array<ArrayBuffer>[]): void {
    Object.assign(globalThis, { sampleRate: this.#rate });
    for (let start = 0; start < channels[0]!.length; start += quantum) {
      const input = channels.map((samples) => samples.subarray(start, start + quantum));
      this.#processor.process([input], [[new Float32Array(quantum)]]);
    }
  }
}

class EncodingWorker extends EventTarget {
  #isRunning = true;
  readonly #handle = createWorkerHandler(loadTestCodecs, (reply, transfer) =>
    this.#reply(structuredClone(reply, { transfer })),
  );

  postMessage(command: AudioWorkerCommand & { id: number }): void {
    void this.#handle(structuredClone(command));
  }

  terminate(): void {
    this.#isRunning = false;
  }

  #reply(data: unknown): void {
    if (this.#isRunning) this.dispatchEvent(new MessageEvent('message', { data }));
  }
}
