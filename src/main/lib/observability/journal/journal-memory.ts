import type { ReadableSpan } from '@opentelemetry/sdk-trace-base';
import { isWaiting, type JournalIndex } from './journal-index.ts';

/** What the record of a span takes in memory, without the span. */
export const MEMORY_RECORD_ESTIMATED_BYTES = 1024;

interface Admission {
  ref: string;
  bytes: number;
  /** Failures and the ends of a turn may use the last quarter of the space. */
  isPriority: boolean;
  maxBytes: number;
  maxTraceBytes: number;
  maxElapsedMs: number;
  /** Returns what others hold in memory for all traces, or for one. */
  externalUsage: (traceId?: string) => number;
  isRetained: (traceId: string) => boolean;
}

/** Holds the spans of a journal that cannot write to the disk. */
export class JournalMemory {
  /** Why nothing is stored on disk. */
  readonly reason: string;
  readonly spans = new Map<string, { span: ReadableSpan; bytes: number }>();
  readonly finalizedAt = new Map<string, number>();
  readonly losses = new Map<string, number>();

  constructor(reason: string) {
    this.reason = reason;
  }

  countLoss(reason: string, count = 1): void {
    this.losses.set(reason, (this.losses.get(reason) ?? 0) + count);
  }

  clear(): void {
    this.spans.clear();
    this.finalizedAt.clear();
  }

  /** Makes room by dropping finished traces. Throws if there is still none for the record. */
  admit(index: JournalIndex, admission: Admission): void {
    const { ref, bytes, isPriority, maxBytes, maxTraceBytes, externalUsage } = admission;
    const traceId = ref.slice(0, ref.indexOf('-'));
    this.#dropFinished(index, traceId, admission);
    let total = bytes + externalUsage();
    let ofTrace = bytes + externalUsage(traceId);
    for (const entry of index.entries.values()) {
      const held = entry.ref === ref ? 0 : (this.spans.get(entry.ref)?.bytes ?? 0);
      total += entry.bytes + held;
      if (entry.traceId === traceId) ofTrace += entry.bytes + held;
    }
    if (total <= maxBytes * (isPriority ? 1 : 0.75) && ofTrace <= maxTraceBytes) return;
    this.countLoss('memory_capacity_exceeded');
    throw new Error('diagnostic_queue_limit');
  }

  #dropFinished(
    { entries, roots }: JournalIndex,
    currentTraceId: string,
    { maxElapsedMs, isRetained }: Admission,
  ): void {
    const finished = new Set(
      [...roots]
        .filter(([traceId, { ended }]) => {
          const isOther = traceId !== currentTraceId && !isRetained(traceId);
          return isOther && ended && this.finalizedAt.has(traceId);
        })
        .map(([traceId]) => traceId),
    );
    const stillUsed = new Set<string>();
    for (const entry of entries.values()) {
      if (!finished.has(entry.traceId)) continue;
      const isOld = this.finalizedAt.get(entry.traceId)! + maxElapsedMs <= Date.now();
      if (isOld && !this.spans.has(entry.ref)) entry.delivery = 'paused';
      if (isWaiting(entry)) {
        stillUsed.add(entry.traceId);
      } else {
        entries.delete(entry.ref);
        this.spans.delete(entry.ref);
      }
    }
    for (const traceId of finished) {
      if (stillUsed.has(traceId)) continue;
      roots.delete(traceId);
      this.finalizedAt.delete(traceId);
    }
  }
}
