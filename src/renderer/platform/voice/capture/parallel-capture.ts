import { configError } from './recorder-errors.ts';
import type { AudioBudget, MicrophoneOptions, ParallelCapture } from './types.ts';

const longestCaptureMs = 180_000;

/** Checks and freezes the settings of a capture that begins before its task. Returns nothing if there are none. */
export function captureOptions(options: MicrophoneOptions): ParallelCapture | undefined {
  const { capture, bufferBeforeStart, pcmSource } = options;
  if (capture === undefined) return undefined;
  const clock = (capture as Partial<ParallelCapture> | null)?.clock;
  const hasClock = hasMethods(clock, ['nowMs', 'schedule', 'defer']);
  if (!hasClock || bufferBeforeStart !== true)
    throw configError('并行采集需要同一 Clock 与提前缓存');
  const { maxRecordingMs, sourceBufferBudget } = capture;
  const { maxAudioMs, maxBytes, maxUnits } = sourceBufferBudget ?? {};
  const isValid =
    isWithin(maxRecordingMs, 1, longestCaptureMs) &&
    isWithin(maxAudioMs, 2, 9999) &&
    isWithin(maxBytes, 2, 2 ** 20 - 1) &&
    isWithin(maxUnits, 2, 255) &&
    (!pcmSource || hasMethods(pcmSource, ['openParallel']));
  if (!isValid) throw configError('并行源预算、录音上限或 PCM 入口不合法');
  return Object.freeze({
    clock: capture.clock,
    maxRecordingMs,
    sourceBufferBudget: Object.freeze({ maxAudioMs, maxBytes, maxUnits }),
  });
}

/** Returns the half of the budget that belongs to the producer of samples, and the half of the page. */
export function splitBudget(budget: AudioBudget): { source: AudioBudget; host: AudioBudget } {
  const halve = (round: (value: number) => number): AudioBudget => ({
    maxAudioMs: round(budget.maxAudioMs / 2),
    maxBytes: round(budget.maxBytes / 2),
    maxUnits: round(budget.maxUnits / 2),
  });
  return { source: halve(Math.floor), host: halve(Math.ceil) };
}

export function hasMethods<Value extends object>(
  value: Value | null | undefined,
  names: readonly (keyof Value)[],
): boolean {
  return names.every((name) => typeof value?.[name] === 'function');
}

function isWithin(value: number, lowest: number, highest: number): boolean {
  return Number.isSafeInteger(value) && value >= lowest && value <= highest;
}
