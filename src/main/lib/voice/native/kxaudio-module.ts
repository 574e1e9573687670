import * as z from 'zod';
import { errorCode } from '#shared/errors.ts';
import type {
  NativeCaptureOptions,
  NativeCaptureSignal,
  NativeStopReport,
} from '#shared/voice/native-capture.ts';
import { findFunction } from './zuz-mic-module.ts';

/** The limits of one capture. */
export type CaptureBudget = Required<NativeCaptureOptions>;

/** The native audio host. It records the microphone as 16 kHz mono in Ogg Opus, with 60 ms in each page. */
export interface KxaudioModule {
  /** Returns the host's time in milliseconds, which never goes backwards. */
  readClock: () => number;
  /** Opens what the first recording needs. */
  prepare?: () => Promise<void>;
  createRecording: (budget: CaptureBudget, onSignal: (signal: unknown) => void) => KxaudioRecording;
}

interface KxaudioRecording {
  start: () => Promise<void>;
  /** Resolves once the last audio has been reported. */
  finish: () => Promise<unknown>;
  cancel: () => void | Promise<void>;
}

export interface NativeRecordingSession {
  start: () => Promise<void>;
  finish: () => Promise<NativeStopReport>;
  cancel: () => void | Promise<void>;
}

export interface RecordingListener {
  budget: CaptureBudget;
  onSignal: (signal: NativeCaptureSignal) => void;
  onFailure: (code: string) => void;
}

const time = z.number().nonnegative();
const frames = z.int().nonnegative();

const signalSchema = z.discriminatedUnion('type', [
  z.object({ type: z.literal('capture-started'), atMs: time }),
  z.object({ type: z.literal('audio'), data: z.instanceof(Uint8Array) }),
  z.object({ type: z.literal('level'), value: z.number().min(0).max(1), atMs: time }),
  z.object({ type: z.literal('source-limit'), atMs: time }),
  z.object({ type: z.literal('failed'), code: z.string().regex(/^[A-Z][A-Z0-9_]{0,63}$/) }),
]);
const stopReportSchema = z.object({ sourceFrames: frames, validSamples: frames });

/** Returns undefined if the loaded add-on lacks a function that recording needs. */
export function adaptKxaudioAddon(addon: unknown): KxaudioModule | undefined {
  const readClock = findFunction<KxaudioModule['readClock']>(addon, 'readClock');
  const createRecording = findFunction<KxaudioModule['createRecording']>(addon, 'createRecording');
  const prepare = findFunction<() => Promise<void>>(addon, 'prepare');
  return (
    readClock && createRecording && { readClock, createRecording, ...(prepare && { prepare }) }
  );
}

/** Returns the function that creates recording sessions with the host, whose messages it validates. */
export function createKxaudioRecorderBridge(getModule: () => KxaudioModule) {
  return ({ budget, onSignal, onFailure }: RecordingListener): NativeRecordingSession => {
    const recording = getModule().createRecording(budget, (message) => {
      const { data: signal } = signalSchema.safeParse(message);
      if (!signal) onFailure('ASR_NATIVE_CAPTURE_FAILED');
      else if (signal.type === 'failed') onFailure(signal.code);
      else onSignal(signal);
    });
    /** The host may also reject without having reported the failure. */
    const report = (error: unknown): never => {
      onFailure(errorCode(error) ?? 'ASR_NATIVE_CAPTURE_FAILED');
      throw error;
    };
    return {
      start: () => recording.start().catch(report),
      finish: async () => stopReportSchema.parse(await recording.finish()),
      cancel: () => recording.cancel(),
    };
  };
}
