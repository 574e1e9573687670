import { expect, it } from 'vitest';
import { createLocalOggOpusProfile, OGG_OPUS_PROFILE } from '#platform/audio/ogg-profiles.ts';
import { createRawOpusProfile, RAW_OPUS_PROFILE } from '#platform/audio/raw-profile.ts';
import { loadTestCodecs, makeTone } from '#platform/audio/test/codecs.ts';
import type { AudioInspector } from '#platform/audio/types.ts';
import { delay } from '#shared/async/abort.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import { TaskAbortController } from '#shared/voice/task-abort.ts';
import type { SdkClient } from '../task/types.ts';
import type { Microphone } from './microphone.ts';
import { BrowserRecorderHost } from './recorder-host.ts';
import { FakeBrowser } from './test/fake-browser.ts';
import type {
  CaptureBlock,
  MicrophoneOptions,
  PcmSource,
  PreparationEvent,
  RecorderSink,
} from './types.ts';

const scripts = {
  workerUrl: new URL('http://localhost/worker'),
  workletUrl: new URL('http://localhost/worklet'),
};
const capture = {
  clock: {
    nowMs: () => performance.now(),
    schedule: () => () => {},
    defer: (callback: () => void) => void setTimeout(callback),
  },
  maxRecordingMs: 60_000,
  sourceBufferBudget: { maxAudioMs: 9000, maxBytes: 1_000_000, maxUnits: 255 },
};
const modes = {
  sequential: {},
  buffered: { bufferBeforeStart: true },
  parallel: { bufferBeforeStart: true, capture },
} satisfies Record<string, Partial<MicrophoneOptions>>;
const task = { audio: { codec: 'opus', sampleRate: 16_000, channels: 1 } } as never;

/** Records what the recorder tells its task. */
class Task implements RecorderSink {
  readonly abort = new TaskAbortController();
  readonly told: string[] = [];
  readonly levels: number[] = [];
  inspector: AudioInspector | undefined;
  isRefusing = false;
  samples = 0;

  offerAudio: RecorderSink['offerAudio'] = (bytes, accounting) => {
    this.samples += this.inspector?.inspect(bytes, accounting).sampleCount ?? 0;
    return !this.isRefusing;
  };
  fail = (error: unknown): void => void this.told.push((error as { code: string }).code);
  captureStarted = (): void => void this.told.push('started');
  sourceLimitReached = (): void => void this.told.push('limit');
  reportLevel = (level: number): void => void this.levels.push(level);
}

class Recording {
  readonly browser: FakeBrowser;
  readonly host: BrowserRecorderHost;
  readonly task = new Task();
  /** The preparation steps that failed. */
  readonly problems: string[] = [];
  readonly #profileId: string;
  readonly client: SdkClient;

  constructor(rate = 48_000, profileId: string = OGG_OPUS_PROFILE) {
    this.browser = new FakeBrowser(rate);
    this.#profileId = profileId;
    const output = { codec: 'opus', sampleRate: 16_000, channels: 1, profileId } as const;
    this.host = new BrowserRecorderHost(output, this.browser);
    const session = { id: 'session-1', final: new Promise(() => {}), finish: () => {} };
    this.client = { start: () => session as never };
  }

  prepare(options: Partial<MicrophoneOptions> = {}): Microphone {
    const onDiagnostic = ({ stage, status, errorName }: PreparationEvent): void => {
      if (status === 'failed') this.problems.push(`${stage} ${errorName}`);
    };
    const prepared = this.host.prepareMicrophone({ ...scripts, onDiagnostic, ...options });
    // The worklet knows its format from the first sound on.
    void this.browser.connected.then((node) => node.hear(new Float32Array(128)));
    return prepared;
  }

  claim(prepared: Microphone): Microphone {
    const { options, admissionOrigin = -1 } = prepared;
    const audio = { codec: 'opus', sampleRate: 16_000, channels: 1, profileId: this.#profileId };
    const context = { sessionId: 'session-1', audio };
    if (!options.capture) {
      this.host.startWithPrepared(this.client, prepared, task);
      return this.host.recorderFactory(context);
    }
    this.host.startPreparing(this.client, prepared, task);
    const parallel = { ...options.capture, preparationStartedAtMs: admissionOrigin };
    return this.host.parallelRecorderFactory({ ...context, capture: parallel });
  }
}

it.each([
  { mode: 'sequential', rate: 48_000, profileId: OGG_OPUS_PROFILE },
  { mode: 'buffered', rate: 44_100, profileId: RAW_OPUS_PROFILE },
  { mode: 'parallel', rate: 8000, profileId: OGG_OPUS_PROFILE },
  { mode: 'parallel', rate: 48_000, profileId: RAW_OPUS_PROFILE },
] as const)('passes on each sample once ($mode, $rate Hz, $profileId)', async (given) => {
  const { rate, profileId } = given;
  const recording = new Recording(rate, profileId);
  const { browser, host, task: sink } = recording;
  const { opus } = await loadTestCodecs();
  const profile =
    profileId === RAW_OPUS_PROFILE ? createRawOpusProfile(opus) : createLocalOggOpusProfile(opus);
  sink.inspector = profile.createInspector();

  const prepared = recording.prepare(modes[given.mode]);
  expect(await prepared.ready).toEqual({ ready: true });
  const node = await browser.connected;
  const tone = makeTone(4.23, rate) as Float32Array<ArrayBuffer>;
  // What is said before the task starts is kept, if the capture has begun.
  const early = given.mode === 'sequential' ? 0 : Math.floor(rate * 0.77);
  node.hear(tone.subarray(0, early));
  const recorder = recording.claim(prepared);
  await recorder.start(sink, sink.abort.signal);
  // The worklet has buffers for three seconds, so it needs them back.
  for (let start = early; start < tone.length; start += rate) {
    node.hear(tone.subarray(start, start + rate));
    const heard = (Math.min(start + rate, tone.length) * 16_000) / rate;
    await expect.poll(() => sink.samples, { interval: 5 }).toBeGreaterThan(heard - 4000);
  }
  const report = await recorder.stop({ flush: true });

  const samples = Math.floor((tone.length * 16_000) / rate);
  expect(report).toEqual({
    sourceRateHz: rate,
    sourceFrames: tone.length,
    normalizedSamples: samples,
    preprocessedSamples: samples,
    encodedInputSamples: samples,
  });
  sink.inspector.assertComplete(samples);
  expect(sink.told).toEqual(given.mode === 'parallel' ? ['started'] : []);
  await recorder.quiesced;
  expect(host.retainedResources).toBe(0);
  expect(browser.track.readyState).toBe('ended');
});

const failure = (code: string) => ({ ready: false, error: expect.objectContaining({ code }) });
const quiet = (seconds: number, rate = 48_000) => new Float32Array(seconds * rate);
const withBudget = (budget: Partial<typeof capture.sourceBufferBudget>) => ({
  bufferBeforeStart: true,
  capture: { ...capture, sourceBufferBudget: { ...capture.sourceBufferBudget, ...budget } },
});

it.each<{
  given: string;
  rate?: number;
  refusal?: Error;
  options?: Partial<MicrophoneOptions>;
  code?: string;
  problem: string;
}>([
  {
    given: 'the user refuses the microphone',
    refusal: new DOMException('Permission denied', 'NotAllowedError'),
    problem: 'media_request NotAllowedError',
  },
  { given: 'the device has a strange rate', rate: 22_050, problem: 'sample_rate_check Unknown' },
  {
    given: 'the worklet’s half of the budget holds no block',
    options: withBudget({ maxAudioMs: 38 }),
    code: 'SDK_CONFIG_ERROR',
    problem: 'format_wait Unknown',
  },
])('gives the reason if $given', async ({ rate, refusal, options, code, problem }) => {
  const recording = new Recording(rate);
  recording.browser.refusal = refusal;
  const prepared = recording.prepare(options);
  expect(await prepared.ready).toEqual(failure(code ?? 'SDK_RECORDER_ERROR'));
  expect(recording.problems).toEqual([problem]);
  await prepared.quiesced;
  expect(recording.browser.audioContext.state).toBe('closed');
});

it('gives up if the microphone stays without a sound, or the page’s half of the budget is too small', async () => {
  const recording = new Recording();
  const silent = recording.host.prepareMicrophone({ ...scripts, prepareTimeoutMs: 50 });
  expect(await silent.ready).toEqual(failure('SDK_TIMEOUT'));
  await silent.quiesced;
  const small = new Recording().prepare(withBudget({ maxUnits: 2 }));
  expect(await small.ready).toEqual(failure('SDK_CONFIG_ERROR'));
});

it('keeps no more than three seconds for a task that comes late, and no more than its budget', async () => {
  for (const [options, seconds] of [
    [modes.buffered, 3.1],
    [withBudget({ maxAudioMs: 1000 }), 1],
  ] as const) {
    const recording = new Recording();
    recording.browser.createWorker = () => new CountingWorker();
    const prepared = recording.prepare(options);
    await prepared.ready;
    const node = await recording.browser.connected;
    for (let heard = 0; heard < seconds; heard += 0.1) {
      node.hear(quiet(0.1));
      await delay(5);
    }
    await prepared.quiesced;
    expect(prepared.failure).toMatchObject({ code: 'SDK_BACKPRESSURE' });
    expect(() => recording.claim(prepared)).toThrow('本地录音资源或音频处理失败');
  }
});

it('ends the recording at its limit, and tells the task', async () => {
  const recording = new Recording();
  const prepared = recording.prepare({
    bufferBeforeStart: true,
    capture: { ...capture, maxRecordingMs: 250 },
  });
  await prepared.ready;
  const recorder = recording.claim(prepared);
  await recorder.start(recording.task, recording.task.abort.signal);
  (await recording.browser.connected).hear(quiet(0.5).fill(0.5));
  await expect.poll(() => recording.task.told).toEqual(['started', 'limit']);
  expect(recording.task.levels.slice(0, 12)).toEqual(Array(12).fill(0.5));
  expect(await recorder.stop({ flush: true })).toMatchObject({ sourceFrames: 12_000 });
});

it('tells the task of an unplugged microphone, but not of an end that the task wanted', async () => {
  const ends: Record<string, (recording: Recording) => void> = {
    unplugged: ({ browser }) => browser.track.unplug(),
    refused: ({ task: sink }) => (sink.isRefusing = true),
    aborted: ({ task: sink }) => sink.abort.abort(),
  };
  for (const [name, end] of Object.entries(ends)) {
    const recording = new Recording();
    const prepared = recording.prepare();
    await prepared.ready;
    const recorder = recording.claim(prepared);
    await recorder.start(recording.task, recording.task.abort.signal);
    end(recording);
    (await recording.browser.connected).hear(quiet(0.5));
    await recorder.quiesced;
    const codes = name === 'unplugged' ? ['SDK_RECORDER_ERROR'] : [];
    expect(await recorder.stop({ flush: true }).catch(errorCode)).toBe(codes[0]);
    expect(recording.task.told).toEqual(codes);
  }
});

/** Provides prepared blocks, and the barrier that belongs to them. */
class BlockSource implements PcmSource {
  readonly rate = 8000;
  readonly dispose = async (): Promise<void> => {};
  readonly #blocks: readonly CaptureBlock[];
  readonly #batch: number;
  #read = 0;
  #isStopped = false;

  constructor(blocks: readonly CaptureBlock[], batch = 5) {
    this.#blocks = blocks;
    this.#batch = batch;
  }

  readonly open = async () => ({ rate: this.rate, channels: 1 });
  readonly openParallel = this.open;

  async read() {
    const blocks = this.#blocks.slice(this.#read, this.#read + this.#batch);
    this.#read += blocks.length;
    if (!this.#isStopped || this.#read < this.#blocks.length) return { blocks };
    const sourceFrames = this.#blocks.reduce((sum, { frames }) => sum + frames, 0);
    const lastSequence = this.#blocks.length - 1;
    return { blocks, barrier: { lastSequence, sourceRateHz: this.rate, sourceFrames } };
  }

  async stop(): Promise<void> {
    this.#isStopped = true;
  }
}

function makeBlocks(seconds: number, frames = 160): CaptureBlock[] {
  return Array.from({ length: Math.ceil((seconds * 8000) / frames) }, (_, sequence) => ({
    sequence,
    frames,
    channels: [new Float32Array(frames).fill(0.1)],
  }));
}

async function recordSource(recording: Recording, options: Partial<MicrophoneOptions>) {
  const prepared = recording.prepare({ bufferBeforeStart: true, ...options });
  await prepared.ready;
  const recorder = recording.claim(prepared);
  await recorder.start(recording.task, recording.task.abort.signal);
  return recorder.stop({ flush: true });
}

it('records a source of samples, of which it keeps three minutes', async () => {
  for (const options of [{}, { capture }]) {
    const pcmSource = new BlockSource(makeBlocks(2));
    const report = await recordSource(new Recording(), { pcmSource, ...options });
    expect(report).toMatchObject({ sourceFrames: 16_000, encodedInputSamples: 32_000 });
  }
  const recording = new Recording();
  recording.browser.createWorker = () => new CountingWorker();
  // The last block that is kept is cut, because 150 frames do not fit evenly into three minutes.
  const pcmSource = new BlockSource(makeBlocks(181, 151));
  expect(await recordSource(recording, { pcmSource })).toMatchObject({ sourceFrames: 1_440_000 });
});

/** Counts what it would have to encode. */
class CountingWorker extends EventTarget {
  readonly terminate = (): void => {};
  #frames = 0;

  postMessage({ id, channels }: { id: number; channels?: Float32Array[] | number }): void {
    if (Array.isArray(channels)) this.#frames += channels[0]!.length;
    const report = { sourceRateHz: 8000, sourceFrames: this.#frames };
    const data = { id, ok: true, units: [], report };
    queueMicrotask(() => this.dispatchEvent(new MessageEvent('message', { data })));
  }
}

it.each<[string, (blocks: CaptureBlock[]) => BlockSource]>([
  ['a block is missing', (blocks) => new BlockSource(blocks.toSpliced(7, 1))],
  ['a block is too long', () => new BlockSource(makeBlocks(1, 161))],
  [
    'a sample is no number',
    (blocks) => {
      blocks[7]!.channels[0]![3] = NaN;
      return new BlockSource(blocks);
    },
  ],
  ['there are too many blocks at once', (blocks) => new BlockSource(blocks, 6)],
  [
    'the source ends by itself',
    (blocks) => {
      const source = new BlockSource(blocks);
      void source.stop();
      return source;
    },
  ],
])('refuses a source if %s', async (_, createSource) => {
  const recording = new Recording();
  const prepared = recording.prepare({ pcmSource: createSource(makeBlocks(1)), ...modes.parallel });
  await prepared.quiesced;
  expect(prepared.failure).toMatchObject({ code: 'SDK_RECORDER_ERROR' });
});

it('hands each recorder to the one task that was started for it', async () => {
  const recording = new Recording();
  const { host } = recording;
  const first = recording.prepare();
  expect(() => recording.prepare()).toThrow('SDK_BACKPRESSURE');
  // It is still preparing, so no task can start with it, and it goes on.
  expect(() => recording.claim(first)).toThrow('SDK_RECORDER_ERROR');
  await first.ready;
  expect(() => host.recorderFactory({ sessionId: 'session-1' })).toThrow('SDK_RECORDER_ERROR');
  expect(recording.claim(first)).toBe(first);
  expect(() => recording.claim(first)).toThrow('SDK_RECORDER_ERROR');
  first.abort();
  expect(() => recording.prepare(modes.parallel)).toThrow('上一轮采集尚未实际静默');
  await first.quiesced;

  // A recorder that is started the wrong way is released.
  const wrong = new Recording();
  const sequential = wrong.prepare();
  expect(() => wrong.host.startPreparing(wrong.client, sequential, task)).toThrow(
    '并行入口需要本 Host 已准入且未领取的准备对象',
  );
  await sequential.quiesced;
  const other = new Recording();
  const ahead = other.prepare(modes.parallel);
  expect(() => other.host.startWithPrepared(other.client, ahead, task)).toThrow(
    '旧入口不能领取并行准备对象',
  );
  await ahead.quiesced;

  const parallel = new Recording();
  const early = parallel.prepare(modes.parallel);
  await early.admitted;
  expect(parallel.claim(early)).toBe(early);
  expect(() => parallel.claim(early)).toThrow('准备对象已由其他会话领取');
  expect(early.cancelled).toBe(false);
  expect(await early.dispose()).toEqual({ status: 'disposed' });
});

it('releases the recorder of a task that ends or fails without it', async () => {
  const ended = { id: 'session-2', final: Promise.resolve(), finish: () => {} } as never;
  const fail = (): never => {
    throw new Error('No connection');
  };
  for (const start of [() => ended, fail]) {
    for (const mode of [modes.sequential, modes.parallel]) {
      const recording = new Recording();
      const { host } = recording;
      const prepared = recording.prepare(mode);
      await prepared.ready;
      const startTask = () =>
        mode === modes.parallel
          ? host.startPreparing({ start }, prepared, task)
          : host.startWithPrepared({ start }, prepared, task);
      const message = await Promise.resolve()
        .then(startTask)
        .then(() => '', errorMessage);
      expect(message).toBe(start === fail ? 'No connection' : '');
      await prepared.quiesced;
      expect(host.retainedResources).toBe(0);
    }
  }
});

it('counts a recorder whose microphone does not close', async () => {
  const { browser, host } = new Recording();
  browser.track.stop = () => {};
  const prepared = host.prepareMicrophone({ ...scripts, prepareTimeoutMs: 30 });
  await browser.connected;
  expect(await prepared.dispose()).toEqual({ status: 'cleanup_timeout' });
  expect(host.retainedResources).toBe(1);
});

it('refuses options that make no sense', () => {
  const { host } = new Recording();
  const pcmSource = new BlockSource([]);
  const wrong: [Partial<MicrophoneOptions>, string][] = [
    [{ pcmSource }, 'SDK_RECORDER_ERROR'],
    [{ prepareTimeoutMs: 0 }, 'SDK_RECORDER_ERROR'],
    [{ workerTimeoutMs: 60_001 }, 'SDK_RECORDER_ERROR'],
    [{ contextSampleRate: 22_050 }, 'SDK_RECORDER_ERROR'],
    [{ capture }, '并行采集需要同一 Clock 与提前缓存'],
    [
      { ...modes.parallel, capture: { ...capture, maxRecordingMs: 180_001 } },
      '并行源预算、录音上限或 PCM 入口不合法',
    ],
    [withBudget({ maxUnits: 1 }), '并行源预算、录音上限或 PCM 入口不合法'],
  ];
  for (const [options, message] of wrong) {
    expect(() => host.prepareMicrophone({ ...scripts, ...options })).toThrow(message);
  }
  expect(host.retainedResources).toBe(0);
});
