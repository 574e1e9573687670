import type { MemoryTarget } from '#shared/memory/memory-records.ts';

const hourMs = 60 * 60_000;

/** A target is tidied at most this often. */
export const MEMORY_REFLECTION_MIN_INTERVAL_MS = 6 * hourMs;
/** A changed target is tidied after this time, whatever its size. */
export const MEMORY_REFLECTION_MAX_INTERVAL_MS = 72 * hourMs;
/** A changed target is tidied earlier if it uses more than this share of its limit. */
export const MEMORY_REFLECTION_USAGE_THRESHOLD = 0.7;

export interface ReflectionDecision {
  target: MemoryTarget;
  triggerReason: 'interval' | 'threshold';
}

export interface ReflectionRequest {
  /** Identifies the run in the journal. */
  reviewId: string;
  decision: ReflectionDecision;
  signal: AbortSignal;
  /** False if the user has asked for it. */
  isAutomatic: boolean;
}

/** "skipped" means that no model was asked, and "rejected" that its changes were undone. */
export type ReflectionStatus =
  | 'completed'
  | 'no_change'
  | 'rejected'
  | 'cancelled'
  | 'skipped'
  | 'error';

export interface ReflectionResult {
  /** A `ReflectionStatus`, or a status of the cloud memory. */
  status: string;
  title: string;
  preview: string;
  durationMs: number;
}
