import { sha256Hex } from '#main/lib/system/digest.ts';

/** Holds the fields of a fact under the names that events use. */
export type Fields = Record<string, unknown>;

export type TrackingFactEvent = Fields & { event_type: string; event_id: string };

export interface AdmissionFacts {
  operation?: 'attempted' | 'restored' | 'cancel' | 'blocked' | 'terminal' | 'dispatch';
  state?: string;
  reason?: string;
  at?: number;
  admissionId?: string;
  serverOccurrenceId?: string | null;
  requestId?: string | null;
  httpStatus?: number | null;
}

export interface OccurrenceFact {
  fields: Fields;
  /** True once the "expected" event has been emitted. */
  expected: boolean;
  seq: number;
  schedulingFinal: boolean;
  blockingReason?: string;
}

/** A period in which a run waited for the user. */
export interface WaitSegment {
  id: string;
  requestId: string;
  kind: string;
  /** Null if only the end of the wait was seen. */
  startedAt: number | null;
  endedAt: number | null;
  endReason: string | null;
  endSource: string | null;
  active: boolean;
}

export type RunOutcome = 'success' | 'failed' | 'cancelled' | 'unknown';

export interface RunFact {
  id: string;
  fields: Fields;
  outcome?: RunOutcome;
  /** Null until the run's turn has started. */
  startedAt: number | null;
  /** The end of a turn that never started. */
  pendingTerminal?: { outcome: RunOutcome; reason: string };
  waits: WaitSegment[];
  /** True if some waits could not be recorded. */
  partial: boolean;
  seq: number;
}

export interface HostConditions {
  prevent_sleep_enabled: boolean | null;
  prevent_sleep_active: boolean | null;
  prevent_sleep_capability: 'supported' | 'unsupported' | 'unknown';
  network_state: 'online' | 'offline' | 'unknown';
}

export interface HostFact {
  /** Identifies the state last reported, so that an unchanged one is not reported again. */
  reported?: string;
  sleeps: { from: number; until: number; conditions: HostConditions }[];
}

/** Derives an id from its parts, so that a fact that is sent again after a restart is recognised. */
export function cronTrackingId(...parts: unknown[]): string {
  return sha256Hex(JSON.stringify(parts)).slice(0, 32);
}
