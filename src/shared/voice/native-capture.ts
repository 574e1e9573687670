import * as z from 'zod';
import type { NATIVE_VOICE_CAPTURE_IPC } from '../desktop-api/channels.ts';

/** The longest recording in milliseconds. */
export const longestNativeCaptureMs = 180_000;

const flag = z.boolean().default(false);

/** What a page asks for when it opens a capture. */
export const nativeCaptureOptionsSchema = z.strictObject({
  maxRecordingMs: z.int().min(1).max(longestNativeCaptureMs),
  /** How much audio may wait for the page's acknowledgement. More of it ends the capture. */
  sourceBufferBudget: z.strictObject({
    maxAudioMs: z.int().min(1).max(10_000),
    maxBytes: z
      .int()
      .min(1)
      .max(1024 * 1024),
    maxUnits: z.int().min(1).max(256),
  }),
  /** Sends the audio to the page and keeps no recording. */
  streamOnly: flag,
  /** Also reports when the capture starts, how loud it is, and when it reaches its longest time. */
  observePCM: flag,
});

export type NativeCaptureOptions = z.input<typeof nativeCaptureOptionsSchema>;

/** Two readings of the audio host's clock, in its milliseconds. */
export interface NativeClockSample {
  beforeMs: number;
  afterMs: number;
}

export type NativeCaptureOpening =
  | { kind: 'opened'; token: string; clock?: NativeClockSample; startRequested?: true }
  | { kind: 'rejected'; code: 'ASR_NATIVE_INVALID_ARGUMENT' | 'ASR_NATIVE_UNAVAILABLE' };

/** The host records at 16 kHz, so both numbers are the same in a sound report. */
export interface NativeStopReport {
  sourceFrames: number;
  validSamples: number;
}

/** What the host reports while it records. Times are those of its own clock. */
export type NativeCaptureSignal =
  | { type: 'capture-started'; atMs: number }
  /** One page of the Ogg Opus stream with the profile "kxaudio-ogg-opus-16k-60ms-v1". */
  | { type: 'audio'; data: Uint8Array }
  /** The level is between 0 and 1. */
  | { type: 'level'; value: number; atMs: number }
  /** The recording has reached its longest time. No more audio follows. */
  | { type: 'source-limit'; atMs: number };

export type NativeCaptureEvent = { token: string; operationId: string } & (
  | Exclude<NativeCaptureSignal, { type: 'audio' }>
  /** The page acknowledges the delivery once it has taken the data. */
  | (Extract<NativeCaptureSignal, { type: 'audio' }> & { delivery: number })
  | { type: 'failed'; code: string }
);

/** Requests reject with an error whose `code` says why, such as "ASR_NATIVE_STALE". */
export interface NativeCaptureRequests {
  [NATIVE_VOICE_CAPTURE_IPC.available]: () => boolean;
  [NATIVE_VOICE_CAPTURE_IPC.openAndStart]: (
    operationId: string,
    options: NativeCaptureOptions,
  ) => NativeCaptureOpening;
  [NATIVE_VOICE_CAPTURE_IPC.open]: (
    operationId: string,
    options: NativeCaptureOptions,
    extra?: { clockSample: true },
  ) => NativeCaptureOpening;
  [NATIVE_VOICE_CAPTURE_IPC.readClock]: (token: string) => NativeClockSample;
  [NATIVE_VOICE_CAPTURE_IPC.start]: (token: string) => void;
  [NATIVE_VOICE_CAPTURE_IPC.finish]: (token: string) => NativeStopReport;
  [NATIVE_VOICE_CAPTURE_IPC.cancel]: (token: string) => void;
  [NATIVE_VOICE_CAPTURE_IPC.ack]: (token: string, delivery: number) => void;
}

export interface NativeCaptureEvents {
  [NATIVE_VOICE_CAPTURE_IPC.event]: NativeCaptureEvent;
}
