import { expect, test } from 'vitest';
import { OneShot } from '#shared/async/one-shot.ts';
import { createSdkError, SdkException } from '#shared/voice/sdk-error.ts';
import { testIdentityScope } from '#test/identity.ts';
import type { RecorderSink } from '../capture/types.ts';
import { createSdkClient, parallelStartup, taskConfig } from './sdk-client.ts';
import { checkEncodedReport } from './stop-report.ts';
import { AsrTelemetryQueue } from './telemetry-queue.ts';
import type { ChannelMessage, TaskAudio, TaskConfig, TaskEvent, TelemetryEvent } from './types.ts';

const pcm = { codec: 'pcm_s16le', sampleRate: 16_000, channels: 1 } as const;
const target = { source: 'composer', identityScope: testIdentityScope() };
const parallel: TaskConfig = { ...taskConfig, startup: parallelStartup };

/** A clock whose time stands still until a test moves it. */
class TestClock {
  #now = 1000;
  readonly #timers = new Set<{ atMs: number; callback: () => void }>();

  nowMs = (): number => this.#now;
  defer = (callback: () => void): void => queueMicrotask(callback);

  schedule = (atMs: number, callback: () => void) => {
    const timer = { atMs, callback };
    this.#timers.add(timer);
    return () => void this.#timers.delete(timer);
  };

  async advance(milliseconds: number): Promise<void> {
    this.#now += milliseconds;
    for (const timer of this.#timers) {
      if (timer.atMs > this.#now) continue;
      this.#timers.delete(timer);
      timer.callback();
    }
    await settle();
  }
}

const settle = () => new Promise((resolve) => setTimeout(resolve));

interface Setup {
  audio?: TaskAudio;
  config?: TaskConfig;
  format?: object;
  report?: object;
  startRecorder?: () => Promise<void>;
  send?: (message: ChannelMessage) => Promise<void>;
}

const soundReport = (samples: number, sourceRateHz = 16_000) => ({
  sourceRateHz,
  sourceFrames: (samples * sourceRateHz) / 16_000,
  normalizedSamples: samples,
  preprocessedSamples: samples,
  encodedInputSamples: samples,
});

async function startTask(setup: Setup = {}) {
  const clock = new TestClock();
  const quiet = { channel: new OneShot(), recorder: new OneShot() };
  const sent: ChannelMessage[] = [];
  const events: TaskEvent[] = [];
  const telemetry: TelemetryEvent[] = [];
  const parts = {
    sink: undefined as RecorderSink | undefined,
    say: (_message: object): void => {},
  };
  const { audio = pcm } = setup;
  const client = createSdkClient({
    dependencies: { clock, opusProfiles: {} },
    config: setup.config ?? taskConfig,
    channelFactory: () => ({
      quiesced: quiet.channel.promise,
      async open(onMessage) {
        parts.say = (message) => onMessage(JSON.stringify({ version: 1, payload: {}, ...message }));
      },
      async send(message) {
        sent.push(message);
        await setup.send?.(message);
      },
    }),
    recorderFactory: () => ({
      quiesced: quiet.recorder.promise,
      async start(sink) {
        parts.sink = sink;
        await setup.startRecorder?.();
        return (setup.format ?? audio) as never;
      },
      stop: async () => setup.report,
    }),
  });
  const session = client.start({
    audio,
    target,
    onEvent: (event) => events.push(event),
    onTelemetry: (event) => telemetry.push(event),
  });
  await settle();
  const release = async (): Promise<void> => {
    quiet.channel.resolve();
    quiet.recorder.resolve();
    await settle();
  };
  return {
    clock,
    session,
    sent,
    events,
    telemetry,
    quiet,
    release,
    sink: parts.sink!,
    say: (message: object) => parts.say({ transactionId: 't', ...message }),
    /** The texts that were sent, without the frames between them. */
    texts: () => sent.flatMap((message) => (message.kind === 'text' ? [message.text] : [])),
  };
}

const failure = (code: string, message?: string) => ({
  status: 'failed',
  error: { code, ...(message && { message }), retryable: false },
});

test('sends the speech in frames of one size, commits the last one, and waits for the text', async () => {
  const task = await startTask({ report: soundReport(3500, 48_000) });
  expect(task.sink.offerAudio(new Uint8Array(3000))).toBe(true);
  expect(JSON.parse(task.texts()[0]!)).toMatchObject({ type: 'open', payload: { audio: pcm } });
  task.say({ type: 'pre_ack' });
  await expect(task.session.ready).resolves.toEqual({ ready: true });
  task.sink.offerAudio(new Uint8Array(4000));
  task.session.finish();
  await settle();
  const frames = task.sent.flatMap((sent) => (sent.kind === 'binary' ? [sent.bytes.length] : []));
  expect(frames.map((length) => length - frames[0]! + 3200)).toEqual([3200, 3200, 600]);
  expect(JSON.parse(task.texts()[1]!)).toMatchObject({
    type: 'commit',
    payload: { lastSequence: 2 },
  });
  task.say({ type: 'commit_ack' });
  const payload = { lastSequence: 2, finalText: 'Hi', finalTextSource: 'tidy', tidyStatus: null };
  task.say({ type: 'completed', payload });
  expect(await task.session.final).toMatchObject({ status: 'succeeded', text: 'Hi' });
  expect(task.events.map((event) => ('state' in event ? event.state : event.type))).toEqual([
    'recording',
    'capture',
    'capture',
    'finishing',
  ]);
  await task.release();
  await task.session.closed;
  expect(task.telemetry.map(({ event, stage }) => stage ?? event)).toEqual([
    'asr.task_started',
    'preparation',
    'streaming',
    'finalize',
    'completed_wait',
    'asr.task_finished',
    'asr.cleanup',
  ]);
});

test.each([
  ['another format', { format: { ...pcm, sampleRate: 48_000 } }, '实际录音格式与请求不一致'],
  ['a foreign profile', { audio: { ...pcm, codec: 'opus', profileId: 'x' } as const }, undefined],
])('refuses a recorder with %s', async (_case, setup, message) => {
  const { session } = await startTask(setup);
  expect(await session.final).toMatchObject(
    failure(message ? 'SDK_RECORDER_ERROR' : 'SDK_CONFIG_ERROR', message),
  );
});

test.each([
  ['no audio', soundReport(0), 0, 'SDK_EMPTY_AUDIO'],
  [
    'a sample too many',
    { ...soundReport(1600), encodedInputSamples: 1601 },
    3200,
    'SDK_RECORDER_ERROR',
  ],
  ['no report', undefined, 3200, 'SDK_RECORDER_ERROR'],
])('commits nothing after a stop with %s', async (_case, report, bytes, code) => {
  const task = await startTask({ report });
  task.say({ type: 'pre_ack' });
  if (bytes > 0) task.sink.offerAudio(new Uint8Array(bytes));
  task.session.finish();
  expect(await task.session.final).toMatchObject(failure(code));
  expect(task.texts()).toHaveLength(1);
});

test('the start of a parallel recording is reported once', async () => {
  const task = await startTask({ config: parallel });
  task.say({ type: 'pre_ack' });
  task.sink.captureStarted(1000);
  task.sink.captureStarted(1000);
  await task.session.ready;
  task.sink.captureStarted(1001);
  expect(await task.session.final).toMatchObject(
    failure('SDK_RECORDER_ERROR', '本地采集起点不合法'),
  );
});

test('a recording ends by itself early enough for its text', async () => {
  const task = await startTask({ report: soundReport(1600) });
  task.say({ type: 'pre_ack' });
  task.sink.offerAudio(new Uint8Array(3200));
  await task.session.ready;
  await task.clock.advance(taskConfig.maxRecordingMs);
  expect(task.events.at(-1)).toMatchObject({ type: 'finishing' });
  expect(JSON.parse(task.texts()[1]!)).toMatchObject({ type: 'commit' });
  await task.clock.advance(taskConfig.timeouts.completedMs);
  expect(await task.session.final).toMatchObject(failure('SDK_TIMEOUT'));
});

test.each([
  ['channelOpenMs', taskConfig, {}],
  ['recorderStartMs', parallel, { startRecorder: () => new Promise<void>(() => {}) }],
] as const)('fails when %s has passed', async (name, config, setup) => {
  const { clock, session } = await startTask({ config, ...setup });
  await clock.advance(config.timeouts[name]);
  expect(await session.final).toMatchObject(failure('SDK_TIMEOUT'));
});

test('a resource that ends early ends the task, but not a recorder that was asked to', async () => {
  const lost = await startTask();
  lost.quiet.channel.resolve();
  expect(await lost.session.final).toMatchObject(
    failure('SDK_CONNECTION_LOST', '任务资源提前停止'),
  );
  const silent = await startTask();
  silent.quiet.recorder.resolve();
  expect(await silent.session.final).toMatchObject(failure('SDK_RECORDER_ERROR'));
  const stopped = await startTask({ report: soundReport(1600) });
  stopped.say({ type: 'pre_ack' });
  stopped.sink.offerAudio(new Uint8Array(3200));
  stopped.session.finish();
  await settle();
  stopped.quiet.recorder.resolve();
  await settle();
  expect(stopped.texts()).toHaveLength(2);
});

test.each([
  [new SdkException(createSdkError('SDK_BACKPRESSURE', 'client', 'x')), 'SDK_BACKPRESSURE'],
  [createSdkError('SDK_TIMEOUT', 'recorder', 'x'), 'SDK_TIMEOUT'],
  [{ error: { code: 'OTHER' } }, 'SDK_UNKNOWN'],
  [new Error('x'), 'SDK_RECORDER_ERROR'],
])('passes on why a recorder has failed (%#)', async (reason, code) => {
  const task = await startTask();
  task.sink.fail(reason);
  expect(await task.session.final).toMatchObject(failure(code, '录音操作失败'));
  expect(task.sink.offerAudio(new Uint8Array(2))).toBe(false);
});

test.each([
  [{ type: 'completed', payload: {} }, 'SDK_PROTOCOL_ERROR'],
  [{ type: 'result', transactionId: 'other' }, 'SDK_PROTOCOL_ERROR'],
  [errorOf('BUSY'), 'SDK_BUSY'],
  [errorOf('COMMIT_REJECTED'), 'SDK_COMMIT_REJECTED'],
  [errorOf('SPEECH_SERVER_UNREACHABLE'), 'SDK_SERVER_ERROR'],
])('follows what the service says (%#)', async (message, code) => {
  const task = await startTask();
  task.say({ type: 'pre_ack' });
  task.say(message);
  expect(await task.session.final).toMatchObject(failure(code));
});

test('a flood of reports ends the task instead of filling the memory', async () => {
  const task = await startTask();
  for (let count = 0; count < 5000; count += 1) task.sink.reportLevel(0, count);
  expect(await task.session.final).toMatchObject(
    failure('SDK_INBOUND_BACKPRESSURE', '任务输入队列超过容量'),
  );
});

test('checks what a recorder with its own encoder reports', () => {
  const check = (change: object) => () =>
    checkEncodedReport(
      {
        kind: 'encoded',
        sourceRateHz: 48_000,
        sourceFrames: 4802,
        validSamples: 1600,
        ...change,
      },
      1600,
      16_000,
    );
  expect(check({})()).toBe(1600);
  for (const change of [{ validSamples: 1599 }, { sourceFrames: 4803 }, { sourceRateHz: 0 }])
    expect(check(change)).toThrow('The stop report does not match');
});

function errorOf(code: string): object {
  return { type: 'error', payload: { code, message: '', fatal: true, retryable: false } };
}

test('closes only when nothing is under way any more', async () => {
  const sending = new OneShot();
  const task = await startTask({ send: () => sending.promise });
  task.session.cancel();
  expect(await task.session.final).toEqual({ status: 'cancelled' });
  await task.release();
  expect(task.events).not.toContainEqual(expect.objectContaining({ state: 'closed' }));
  sending.resolve();
  await task.session.closed;
  expect(task.events.at(-1)).toMatchObject({ state: 'closed' });
});

test('telemetry drops the least important events, and says how many', async () => {
  const steps: (() => void)[] = [];
  const seen: TelemetryEvent[] = [];
  const createQueue = (callback = (event: TelemetryEvent): unknown => seen.push(event)) =>
    new AsrTelemetryQueue({ defer: (step) => steps.push(step) }, callback);
  const create = (event: TelemetryEvent['event'], more: object = {}): TelemetryEvent =>
    ({ event, droppedBeforeThis: 0, ...more }) as TelemetryEvent;
  const run = async (): Promise<void> => {
    for (let step; (step = steps.shift());) step();
    await settle();
  };

  const full = createQueue();
  full.push(create('asr.stage_finished'));
  for (let count = 0; count < 65; count += 1) full.push(create('asr.cleanup', { count }));
  steps.shift()?.();
  expect(seen).toHaveLength(8);
  expect(seen[0]).toMatchObject({ count: 0, droppedBeforeThis: 2 });
  await run();
  expect(seen.at(-1)).toMatchObject({ count: 63, droppedBeforeThis: 0 });

  const large = createQueue();
  large.push(create('asr.task_finished'));
  large.push(create('asr.cleanup', { text: 'x'.repeat(262_144) }));
  large.push(create('asr.cleanup', { last: true }));
  await run();
  expect(seen.at(-1)).toMatchObject({ last: true, droppedBeforeThis: 2 });

  const delivered: number[] = [];
  const failing = createQueue((event) => {
    delivered.push(event.droppedBeforeThis);
    return Promise.reject(new Error('The observer fails'));
  });
  for (let count = 0; count < 3; count += 1) {
    failing.push(create('asr.cleanup'));
    await run();
  }
  expect(delivered).toEqual([0, 1, 2]);
});
