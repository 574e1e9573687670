import { expect, it, vi } from 'vitest';
import type { NativeCaptureEvent, NativeClockSample } from '#shared/voice/native-capture.ts';
import type { RecorderSink } from '../capture/types.ts';
import { type NativeCaptureApi, NativeVoiceCaptureAdapter } from './native-capture-adapter.ts';

interface Setup {
  /** How long each call takes in the page's time. */
  callMs?: number;
  clock?: NativeClockSample;
  report?: { sourceFrames: number; validSamples: number };
}

const sample = { beforeMs: 5000, afterMs: 5002 };

function createRecorder({ callMs = 10, clock = sample, report }: Setup = {}) {
  let now = 100;
  let emit = (_event: object): void => {};
  const pass = <Result>(result: Result) =>
    vi.fn<(...request: unknown[]) => Promise<Result>>(async () => {
      now += callMs;
      return result;
    });
  const api = {
    openAndStart: pass({ kind: 'opened', token: 'one', clock }),
    readClock: pass(sample),
    finish: pass(report ?? { sourceFrames: 960, validSamples: 960 }),
    cancel: pass(undefined),
    ack: pass(undefined),
    onEvent(_id: string, listener: (event: NativeCaptureEvent) => void) {
      emit = (event) => listener({ token: 'one', ...event } as NativeCaptureEvent);
      return () => {};
    },
  };
  const sink = {
    offerAudio: vi.fn<RecorderSink['offerAudio']>(() => true),
    captureStarted: vi.fn<RecorderSink['captureStarted']>(),
    reportLevel: () => {},
    sourceLimitReached: () => {},
    fail: vi.fn<RecorderSink['fail']>(),
  } satisfies RecorderSink;
  const clockOfPage = { nowMs: () => now, schedule: () => () => {}, defer: () => {} };
  const recorder = new NativeVoiceCaptureAdapter({
    api: api as unknown as NativeCaptureApi,
    clock: clockOfPage,
  });
  const signal = { aborted: false, onAbort: () => () => {} };
  return { recorder, api, sink, signal, emit: (event: object) => emit(event) };
}

const audio = (delivery: number, size = 10) => ({
  type: 'audio',
  data: new Uint8Array(size),
  delivery,
});

it('passes on what was captured before the task, in the time of the page', async () => {
  const { recorder, api, sink, signal, emit } = createRecorder();
  expect(await recorder.open()).toBe(100);
  emit(audio(1));
  emit({ type: 'capture-started', atMs: 5003 });
  expect(sink.captureStarted).not.toHaveBeenCalled();
  expect(await recorder.start(sink, signal)).toBe(recorder.format);
  emit(audio(2));
  expect(sink.captureStarted).toHaveBeenCalledWith(107);
  expect(sink.offerAudio).toHaveBeenCalledTimes(2);
  expect(api.ack.mock.calls).toEqual([
    ['one', 1],
    ['one', 2],
  ]);
  expect(await recorder.stop({ flush: true })).toMatchObject({ validSamples: 960 });
  await expect(recorder.start(sink, signal)).rejects.toThrow('ASR_NATIVE_ALREADY_CLAIMED');
});

it.each<[string, Setup, string, string]>([
  ['without a clock', { clock: null! }, 'clock_sample', 'ASR_NATIVE_UNAVAILABLE'],
  [
    'whose answers take too long',
    { callMs: 60 },
    'clock_interval',
    'ASR_NATIVE_INVALID_OBSERVATION_TIME',
  ],
])('refuses a host %s, and releases its microphone', async (_case, setup, reason, code) => {
  const { recorder, api } = createRecorder(setup);
  await expect(recorder.open()).rejects.toThrow(code);
  expect(recorder.failureReason).toBe(reason);
  expect(api.cancel).toHaveBeenCalledWith('one');
});

it('fails when more than the header comes before the capture has started', async () => {
  const { recorder, api, sink, signal, emit } = createRecorder();
  await recorder.open();
  emit(audio(1, 20_000));
  expect(recorder.failureReason).toBe('header_limit');
  expect(api.ack).toHaveBeenCalledWith('one', 1);
  await expect(recorder.start(sink, signal)).rejects.toThrow('Native voice capture failed');
});

it('refuses a report with samples that it did not get', async () => {
  const setup = { report: { sourceFrames: 960, validSamples: 950 } };
  const { recorder, sink, signal, emit } = createRecorder(setup);
  await recorder.open();
  emit({ type: 'capture-started', atMs: 5003 });
  await recorder.start(sink, signal);
  const stopped = recorder.stop({ flush: true });
  await expect(stopped).rejects.toThrow('ASR_NATIVE_INVALID_STOP_REPORT');
});

it('cancels a capture that opens after the run has ended', async () => {
  const { recorder, api } = createRecorder();
  const opening = recorder.open();
  recorder.abort();
  await expect(opening).rejects.toThrow('ASR_CAPTURE_CANCELLED');
  expect(api.cancel).toHaveBeenCalledWith('one');
});
