import type { DeliveryResult } from '../traces/types.ts';
import type { AGENT_TRACE_RETRY_DEFAULTS } from './defaults.ts';
import { isWaiting, type JournalEntry, type JournalIndex } from './journal-index.ts';

const attemptLeaseMs = 5000;

interface Options {
  retry: typeof AGENT_TRACE_RETRY_DEFAULTS;
  retentionMs: number;
  /** Called when nothing is left to deliver of an entry. */
  onSettled: (entry: JournalEntry) => void;
}

interface Selection {
  /** The spans that may be sent now. */
  ready: string[];
  /** The spans that are delivered, given up or unknown. */
  stopped: string[];
  hasChanged: boolean;
}

/** Decides when the spans of an index are sent, and when they are given up. Whoever calls it stores the index. */
export class DeliveryAttempts {
  readonly #options: Options;

  constructor(options: Options) {
    this.#options = options;
  }

  select(index: JournalIndex, refs: readonly string[]): Selection {
    const now = Date.now();
    const selection: Selection = { ready: [], stopped: [], hasChanged: false };
    for (const entry of entriesOf(index, refs)) {
      if (this.stopExhausted(entry, now)) selection.hasChanged = true;
      if (!isWaiting(entry)) selection.stopped.push(entry.ref);
      else if ((entry.nextAttemptAt ?? 0) <= now) selection.ready.push(entry.ref);
    }
    return selection;
  }

  /** Counts an attempt for each span that may be sent now, so that no other one begins. */
  reserve(
    { entries }: JournalIndex,
    refs: readonly string[],
    extraRefs: readonly string[],
  ): Selection & { deadline: number } {
    const now = Date.now();
    const { maxElapsedMs } = this.#options.retry;
    const selection: Selection = { ready: [], stopped: [], hasChanged: false };
    let deadline = now + maxElapsedMs;
    for (const ref of refs) {
      const entry = entries.get(ref);
      if (!entry) {
        (extraRefs.includes(ref) ? selection.ready : selection.stopped).push(ref);
        continue;
      }
      if (this.stopExhausted(entry, now)) selection.hasChanged = true;
      if (!isWaiting(entry)) {
        selection.stopped.push(ref);
        continue;
      }
      if ((entry.nextAttemptAt ?? 0) > now) continue;
      entry.firstAttemptAt ??= now;
      entry.attempts = (entry.attempts ?? 0) + 1;
      entry.nextAttemptAt = now + attemptLeaseMs;
      deadline = Math.min(deadline, entry.firstAttemptAt + maxElapsedMs);
      selection.hasChanged = true;
      selection.ready.push(ref);
    }
    return { ...selection, deadline };
  }

  /** Notes how an attempt has ended. Returns whether that changed an entry. */
  complete(index: JournalIndex, refs: readonly string[], result: DeliveryResult): boolean {
    const now = Date.now();
    const { delivery, reason, retryAfterMs = this.#options.retry.initialDelayMs } = result;
    let hasChanged = false;
    for (const entry of entriesOf(index, refs)) {
      if (entry.delivery === 'collector_accepted') continue;
      Object.assign(entry, { delivery, connected: true, deliveryReason: reason });
      if (delivery === 'collector_accepted') entry.acceptedAt ??= now;
      // Otherwise a computer without a network would give up within minutes.
      if (result.isAway && entry.attempts) entry.attempts -= 1;
      entry.nextAttemptAt = now + Math.max(0, retryAfterMs);
      this.stopExhausted(entry, now);
      if (!isWaiting(entry)) this.#options.onSettled(entry);
      hasChanged = true;
    }
    return hasChanged;
  }

  /** Returns why a span is given up, or undefined while it may be sent. */
  exhaustion(entry: JournalEntry, now: number): string | undefined {
    const { maxAttempts, maxElapsedMs } = this.#options.retry;
    if ((entry.attempts ?? 0) >= maxAttempts) return 'attempts_exhausted';
    if (entry.firstAttemptAt !== undefined && entry.firstAttemptAt + maxElapsedMs <= now) {
      return 'time_exhausted';
    }
    return entry.createdAt + this.#options.retentionMs <= now ? 'retention_exceeded' : undefined;
  }

  stopExhausted(entry: JournalEntry, now: number): boolean {
    const reason = isWaiting(entry) && this.exhaustion(entry, now);
    if (!reason) return false;
    Object.assign(entry, { delivery: 'paused', deliveryReason: reason });
    this.#options.onSettled(entry);
    return true;
  }
}

/** Returns the entries that the index has, in the order of `refs`. */
export function entriesOf({ entries }: JournalIndex, refs: readonly string[]): JournalEntry[] {
  return refs.map((ref) => entries.get(ref)).filter((entry) => entry !== undefined);
}
