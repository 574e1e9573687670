import type { ReadableSpan } from '@opentelemetry/sdk-trace-base';
import type { ProfileRuntime } from '#shared/profile/runtime-schema.ts';
import type { Attributes } from './attributes.ts';

type AgentPolicy = NonNullable<NonNullable<ProfileRuntime['agent']>['policy']>;

/** The profile's limits for traces, `agent.policy.nativeTrace`. Every field is optional. */
export type NativeTracePolicy = NonNullable<AgentPolicy['nativeTrace']>;

export type DeliveryState = 'pending' | 'retryable' | 'collector_accepted' | 'rejected' | 'paused';

export interface DeliveryResult {
  delivery: DeliveryState;
  reason?: string;
  retryAfterMs?: number;
  /** True if the collector was away or busy, which does not count as an attempt. */
  isAway?: boolean;
}

/** The reference of a journalled span: its trace id, a hyphen and its span id. */
export const spanRef = (span: ReadableSpan): string => {
  const { traceId, spanId } = span.spanContext();
  return `${traceId}-${spanId}`;
};

export interface JournalOptions {
  /** The trace scope. Its SHA-256 names the journal's directory. */
  scope: string;
  /** The directory of all journals. */
  directory: string;
  retry?: NativeTracePolicy['retry'];
  limits?: NativeTracePolicy['journal'];
  memoryFallback?: {
    maxBytes: number;
    maxTraceBytes: number;
    onUnavailable: (reason: string) => void;
  };
  isActive: () => boolean;
}

/** Keeps spans on disk until the collector has them. One journal belongs to one trace scope. */
export interface TraceJournal {
  prepareStorage: () => Promise<void>;
  registerRoot: (
    traceId: string,
    rootSpanId: string,
    sessionId: string,
    turnId: string,
  ) => Promise<void>;
  /** Marks a root as ended, after which the journal may replay the spans of its trace. */
  endRoot: (traceId: string) => Promise<void>;
  gap: (traceId: string, code: string) => Promise<void>;
  /** Stores a span as it was received. It is not delivered until `project` has stored its export form. */
  append: (
    span: ReadableSpan,
    details: Attributes,
    anomaly: boolean,
  ) => Promise<{ ref: string; conflict: boolean; delivered: boolean; persisted: boolean }>;
  /** Stores a span in its export form, in place of the received one if there is one. `mark` then lets it leave. */
  project: (span: ReadableSpan) => Promise<void>;
  mark: (
    refs: readonly string[],
    state: DeliveryState,
    connect?: boolean,
    reason?: string,
  ) => Promise<void>;
  selectDelivery: (refs: readonly string[]) => Promise<{ ready: string[]; stopped: string[] }>;
  /** The exporter calls this right before a request, and `completeAttempt` after it. */
  reserveAttempts: (
    refs: readonly string[],
    isCancelled: () => boolean,
    extraRefs?: readonly string[],
  ) => Promise<{ ready: string[]; stopped: string[]; remainingMs: number }>;
  completeAttempt: (refs: readonly string[], result: DeliveryResult) => Promise<void>;
  /** Adds to a span in its export form where its record is, or why there is none. */
  exportSpan: (span: ReadableSpan) => ReadableSpan;
  /**
   * Reads up to `limit` spans that are due, in their export form: connected, of an ended root, and of no open trace.
   */
  readDue: (openTraceIds: ReadonlySet<string>, limit: number) => Promise<ReadableSpan[]>;
  nextPendingAt: (openTraceIds: ReadonlySet<string>) => number | undefined;
  /** Returns what the journal knows of a conversation's traces, for the diagnostic package. */
  readSession: (sessionId: string) => Promise<object | undefined>;
  onChange: (listener: () => void) => () => void;
  /** Tells the journal how much memory the receiver uses, in total or for one trace, and which traces it holds. */
  setExternalMemoryUsage: (
    usage: (traceId?: string) => number,
    isRetained: (traceId: string) => boolean,
  ) => void;
  useMemory: (reason?: string) => Promise<void>;
  flush: () => Promise<void>;
  close: () => void;
}

export interface TraceExporterOptions {
  url: string;
  /** Returns the headers that sign the request in. They are empty for a collector that is not the product's own. */
  getHeaders: () => Promise<Record<string, string>>;
  fetch: (url: string, init: RequestInit) => Promise<Response>;
  timeoutMs: number;
  retry?: NativeTracePolicy['retry'];
  /** Records each attempt. Spans that it does not know are sent without a record. */
  journal?: Pick<TraceJournal, 'reserveAttempts' | 'completeAttempt' | 'exportSpan'>;
}
