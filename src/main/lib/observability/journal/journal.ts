import type { ReadableSpan } from '@opentelemetry/sdk-trace-base';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import type { Attributes } from '../traces/attributes.ts';
import { isAnomaly } from '../traces/spans.ts';
import {
  type DeliveryResult,
  type DeliveryState,
  type JournalOptions,
  spanRef,
  type TraceJournal,
} from '../traces/types.ts';
import { AGENT_TRACE_JOURNAL_DEFAULTS, AGENT_TRACE_RETRY_DEFAULTS } from './defaults.ts';
import { DeliveryAttempts, entriesOf } from './delivery-attempts.ts';
import { agentTraceExportSpan } from './export-form.ts';
import { JournalFiles } from './journal-files.ts';
import {
  emptyIndex,
  type IndexMutation,
  isWaiting,
  type JournalEntry,
  type JournalIndex,
  type JournalRoot,
} from './journal-index.ts';
import { JournalMemory, MEMORY_RECORD_ESTIMATED_BYTES } from './journal-memory.ts';
import { restoreExportSpan, serializeSpan, summarizeStoredSpan } from './stored-span.ts';

const maxGaps = 16;
const maxReasons = 16;
const maxSessionRoots = 50;
const maxSessionBytes = 4 * 1024 * 1024;
const recordKey = 'nk.diagnostic.record_ref';
const reasonsKey = 'nk.telemetry.reasons';

const ownFailures = new Set([
  'diagnostic_storage_cooldown',
  'diagnostic_index_invalid',
  'diagnostic_index_limit',
  'diagnostic_directory_invalid',
  'diagnostic_quota_exceeded',
  'diagnostic_queue_limit',
  'diagnostic_root_limit',
  'diagnostic_root_unknown',
  'diagnostic_scope_inactive',
]);
const systemFailures = new Set(['EACCES', 'EPERM', 'ENOSPC', 'ENOENT', 'EIO']);
const unusableDirectory = new Set(['EACCES', 'EPERM', 'EROFS']);

/** Returns a short code for a failure of the journal, which may stand in a log. */
export function journalFailureCode(error: unknown): string {
  if (!(error instanceof Error)) return 'unknown';
  const { message } = error;
  if (message === 'diagnostic_inventory_limit') return message;
  if (ownFailures.has(message)) return message.slice('diagnostic_'.length);
  const code = errorCode(error);
  return code !== undefined && systemFailures.has(code) ? code : 'unknown';
}

export const createDiagnosticJournal = (options: JournalOptions): DiagnosticJournal =>
  new DiagnosticJournal(options);

/**
 * Keeps the spans of one trace scope on disk until the collector has them, also across crashes. It works in memory,
 * with tighter limits, where nothing can be stored safely.
 */
export class DiagnosticJournal implements TraceJournal {
  readonly #options: JournalOptions;
  readonly #retry: typeof AGENT_TRACE_RETRY_DEFAULTS;
  readonly #limits: typeof AGENT_TRACE_JOURNAL_DEFAULTS;
  readonly #files: JournalFiles;
  readonly #attempts: DeliveryAttempts;
  readonly #queue = new KeyedMutex();
  #changes = new Emitter();
  #index: JournalIndex | undefined;
  #memory: JournalMemory | undefined;
  #hasMarkedRestart = false;
  #preparing: Promise<void> | undefined;
  #isClosed = false;
  #externalUsage: (traceId?: string) => number = () => 0;
  #isRetained: (traceId: string) => boolean = () => false;

  constructor(options: JournalOptions, scopeId = sha256Hex(options.scope)) {
    if (!/^[0-9a-f]{64}$/.test(scopeId)) throw new Error('diagnostic_scope_invalid');
    this.#options = options;
    this.#retry = { ...AGENT_TRACE_RETRY_DEFAULTS, ...options.retry };
    this.#limits = { ...AGENT_TRACE_JOURNAL_DEFAULTS, ...options.limits };
    this.#files = new JournalFiles({
      directory: options.directory,
      scope: scopeId,
      limits: this.#limits,
      cooldownMs: this.#retry.cooldownMs,
      assertActive: () => this.#assertActive(),
      onReset: () => this.#forget(),
    });
    this.#attempts = new DeliveryAttempts({
      retry: this.#retry,
      retentionMs: this.#limits.retentionMs,
      onSettled: ({ ref }) => this.#memory?.spans.delete(ref),
    });
  }

  /** Makes the directory usable and removes what is no longer needed. A call during a run returns that run. */
  prepareStorage(): Promise<void> {
    this.#preparing ??= this.#enqueue(() => this.#prepare()).finally(() => {
      this.#preparing = undefined;
    });
    return this.#preparing;
  }

  registerRoot(
    traceId: string,
    rootSpanId: string,
    sessionId: string,
    turnId: string,
  ): Promise<void> {
    return this.#run(async (index) => {
      const { maxRecords } = this.#limits;
      const { roots } = index;
      if (!roots.has(traceId)) {
        if (roots.size >= maxRecords) {
          this.#removeEmptyRoots(index, Infinity);
          await this.#prune(index);
          if (roots.size >= maxRecords) throw new Error('diagnostic_root_limit');
        }
        roots.set(traceId, {
          spanId: rootSpanId,
          sessionId,
          turnId,
          ended: false,
          createdAt: Date.now(),
          gaps: ['completeness_unverified'],
        });
      }
      await this.#prune(index);
      this.#noteRoot(index, traceId);
      await this.#persist(index);
    });
  }

  endRoot(traceId: string): Promise<void> {
    return this.#changeRoot(traceId, (root) => {
      root.ended = true;
      this.#memory?.finalizedAt.set(traceId, Date.now());
    });
  }

  gap(traceId: string, code: string): Promise<void> {
    return this.#changeRoot(traceId, ({ gaps }) => {
      if (!gaps.includes(code) && gaps.length < maxGaps) gaps.push(code);
    });
  }

  append(
    span: ReadableSpan,
    details: Attributes,
    anomaly: boolean,
  ): Promise<{ ref: string; conflict: boolean; delivered: boolean; persisted: boolean }> {
    return this.#run(async (index) => {
      const ref = spanRef(span);
      const known = index.entries.get(ref);
      if (known) {
        const delivered = known.delivery === 'collector_accepted';
        return { ref, conflict: true, delivered, persisted: !this.#memory };
      }
      await this.#addEntry(index, span, anomaly, serializeSpan(span, 'received', details));
      await this.#persist(index);
      return { ref, conflict: false, delivered: false, persisted: !this.#memory };
    });
  }

  project(span: ReadableSpan): Promise<void> {
    return this.#run(async (index) => {
      const ref = spanRef(span);
      const entry = index.entries.get(ref);
      if (entry && !isWaiting(entry)) return;
      const form = agentTraceExportSpan(span);
      const text = serializeSpan(form, 'export');
      // The change of the index is stored together with the next one, usually the mark that connects the span.
      if (!entry) await this.#addEntry(index, span, isAnomaly(span), text);
      if (this.#memory) {
        const bytes = Buffer.byteLength(text);
        this.#memory.admit(index, { ...this.#memoryLimits(), ref, bytes, isPriority: true });
        this.#memory.spans.set(ref, { span: form, bytes });
        return;
      }
      const fingerprint = sha256Hex(text);
      if (!entry || entry.fingerprint === fingerprint) return;
      const bytes = Buffer.byteLength(text);
      await this.#files.writeSpan(ref, text, entry.anomaly);
      this.#patch(entry, { fingerprint, bytes });
    });
  }

  mark(
    refs: readonly string[],
    state: DeliveryState,
    connect = true,
    reason?: string,
  ): Promise<void> {
    return this.#run(async (index) => {
      for (const entry of entriesOf(index, refs)) {
        if (!isWaiting(entry)) continue;
        const delivery = state === 'pending' ? entry.delivery : state;
        if (delivery === entry.delivery && (!connect || entry.connected)) continue;
        const isFirstAcceptance = delivery === 'collector_accepted' && !entry.acceptedAt;
        this.#patch(entry, {
          delivery,
          connected: entry.connected || connect,
          ...(reason !== undefined && { deliveryReason: reason }),
          ...(isFirstAcceptance && { acceptedAt: Date.now() }),
        });
        if (!isWaiting(entry)) this.#memory?.spans.delete(entry.ref);
      }
      if (this.#files.hasNotedChanges) await this.#persist(index);
    });
  }

  selectDelivery(refs: readonly string[]): Promise<{ ready: string[]; stopped: string[] }> {
    return this.#run(async (index) => {
      const { ready, stopped, hasChanged } = this.#attempts.select(index, refs);
      if (this.#memory) {
        const now = Date.now();
        for (const entry of entriesOf(index, ready)) entry.firstAttemptAt ??= now;
      }
      if (hasChanged) await this.#persistSnapshot(index);
      return { ready, stopped };
    });
  }

  reserveAttempts(
    refs: readonly string[],
    isCancelled: () => boolean,
    extraRefs: readonly string[] = [],
  ): Promise<{ ready: string[]; stopped: string[]; remainingMs: number }> {
    return this.#run(async (index) => {
      const assertWanted = (): void => {
        if (isCancelled()) throw new Error('diagnostic_delivery_cancelled');
      };
      assertWanted();
      const reserved = this.#attempts.reserve(index, refs, extraRefs);
      const { ready, stopped, hasChanged, deadline } = reserved;
      if (hasChanged) await this.#persistSnapshot(index);
      this.#assertActive();
      assertWanted();
      return { ready, stopped, remainingMs: Math.max(0, deadline - Date.now()) };
    });
  }

  completeAttempt(refs: readonly string[], result: DeliveryResult): Promise<void> {
    return this.#run(async (index) => {
      if (this.#attempts.complete(index, refs, result)) await this.#persistSnapshot(index);
    });
  }

  readDue(openTraceIds: ReadonlySet<string>, limit: number): Promise<ReadableSpan[]> {
    return this.#run(async (index) => {
      const now = Date.now();
      const due: ReadableSpan[] = [];
      for (const entry of index.entries.values()) {
        if (due.length >= limit) break;
        const isDue = this.#isReplayable(index, entry, openTraceIds);
        if (!isDue || (entry.nextAttemptAt ?? 0) > now || this.#attempts.exhaustion(entry, now))
          continue;
        const span = await this.#readSpan(entry);
        if (span) due.push(span);
        else this.#patch(entry, { delivery: 'paused', deliveryReason: 'record_unreadable' });
      }
      if (this.#files.hasNotedChanges) await this.#persist(index);
      return due;
    });
  }

  nextPendingAt(openTraceIds: ReadonlySet<string>): number | undefined {
    if (this.#isClosed || !this.#options.isActive()) return undefined;
    const index = this.#index;
    if (!index) return 0;
    const now = Date.now();
    const { maxElapsedMs } = this.#retry;
    let next = Infinity;
    for (const entry of index.entries.values()) {
      if (this.#memory) this.#attempts.stopExhausted(entry, now);
      if (!this.#isReplayable(index, entry, openTraceIds) || this.#attempts.exhaustion(entry, now))
        continue;
      const lastAt =
        entry.firstAttemptAt === undefined ? Infinity : entry.firstAttemptAt + maxElapsedMs;
      const at = Math.max(now, entry.nextAttemptAt ?? 0);
      if (this.#memory) {
        next = Math.min(next, at, lastAt);
        continue;
      }
      const storedAt = Math.max(at, this.#files.retryAt);
      const isInTime = storedAt < lastAt && storedAt < entry.createdAt + this.#limits.retentionMs;
      if (isInTime) next = Math.min(next, storedAt);
    }
    return next === Infinity ? undefined : next;
  }

  /** Returns the traces of a conversation without what was said in it. */
  readSession(sessionId: string): Promise<object | undefined> {
    return this.#enqueue(async () => {
      const index = await this.#load(false);
      const roots = [...index.roots]
        .filter(([, root]) => root.sessionId === sessionId)
        .toSorted(([, a], [, b]) => b.createdAt - a.createdAt)
        .slice(0, maxSessionRoots);
      if (roots.length === 0) return undefined;
      let bytes = 0;
      const traces: object[] = [];
      for (const [traceId, root] of roots) {
        const records: object[] = [];
        for (const entry of index.entries.values()) {
          if (entry.traceId !== traceId) continue;
          bytes += entry.bytes;
          const text = bytes > maxSessionBytes ? undefined : await this.#files.readSpan(entry.ref);
          records.push({ ...entry, span: text && summarizeStoredSpan(text) });
        }
        traces.push({ traceId, ...root, records });
      }
      return { version: 1, sessionId, storage: this.#memory ? 'memory' : 'disk', traces };
    });
  }

  /** Adds to a span that is about to leave where its record is, or why there is none. */
  exportSpan(span: ReadableSpan): ReadableSpan {
    const { [recordKey]: _record, ...attributes } = span.attributes;
    const { reason } = this.#memory ?? {};
    if (reason === undefined) {
      if (this.#index?.entries.has(spanRef(span))) attributes[recordKey] = spanRef(span);
    } else {
      const given = attributes[reasonsKey];
      const earlier = (Array.isArray(given) ? given : []).filter(
        (item) => typeof item === 'string',
      );
      const reasons = new Set([...earlier, reason, 'local_retention_unavailable']);
      attributes[reasonsKey] = [...reasons].slice(-maxReasons);
    }
    return { ...span, attributes };
  }

  onChange(listener: () => void): Dispose {
    return this.#changes.on(listener);
  }

  setExternalMemoryUsage(
    usage: (traceId?: string) => number,
    isRetained: (traceId: string) => boolean,
  ): void {
    this.#externalUsage = usage;
    this.#isRetained = isRetained;
  }

  /** Keeps everything in memory from now on, if that is allowed. */
  useMemory(reason = 'secure_storage_unavailable'): Promise<void> {
    return this.#enqueue(() => this.#switchToMemory(reason));
  }

  /** Waits until all earlier calls are finished and stored. */
  async flush(): Promise<void> {
    await this.#queue.run('', async () => {
      const isActive = !this.#isClosed && this.#options.isActive();
      if (isActive && this.#index && this.#files.hasUnsavedChanges)
        await this.#persist(this.#index);
    });
  }

  close(): void {
    if (this.#isClosed) return;
    if (this.#memory && this.#index) {
      const waiting = [...this.#index.entries.values()].filter(isWaiting).length;
      this.#memory.countLoss('runtime_closed', waiting);
      this.#reportMemoryLosses(this.#memory.losses);
    }
    // Calls that are still waiting fail when their turn comes.
    this.#isClosed = true;
    this.#files.close();
    this.#changes = new Emitter();
    this.#memory?.clear();
  }

  #run<Result>(work: (index: JournalIndex) => Promise<Result>): Promise<Result> {
    return this.#enqueue(async () => work(await this.#load()));
  }

  #enqueue<Result>(work: () => Result | Promise<Result>): Promise<Result> {
    return this.#queue.run('', () => {
      this.#assertActive();
      return work();
    });
  }

  #assertActive(): void {
    if (this.#isClosed || !this.#options.isActive()) throw new Error('diagnostic_scope_inactive');
  }

  async #prepare(): Promise<void> {
    if (this.#memory) return;
    try {
      await this.#files.ensurePrivacyMarker();
    } catch (error) {
      const isUnusable =
        unusableDirectory.has(errorCode(error) ?? '') ||
        errorMessage(error) === 'diagnostic_directory_invalid';
      if (!isUnusable || !this.#options.memoryFallback) throw error;
      this.#switchToMemory('secure_storage_unavailable');
      return;
    }
    const index = await this.#loadOrReset();
    await this.#files.removeLeftovers(index);
    await this.#files.removeOldScopes();
    await this.#prune(index);
    if (this.#files.hasUnsavedChanges) await this.#persist(index);
  }

  async #loadOrReset(): Promise<JournalIndex> {
    try {
      return await this.#load();
    } catch (error) {
      const failure = journalFailureCode(error);
      // Without its index nothing in the directory can be delivered. The next preparation begins anew.
      if (failure === 'index_invalid' || failure === 'index_limit') {
        await this.#files.reset();
      }
      throw error;
    }
  }

  async #load(markRestart = true): Promise<JournalIndex> {
    if (!this.#index && this.#memory) this.#index = emptyIndex();
    this.#index ??= await this.#files.readIndex();
    if (markRestart && !this.#hasMarkedRestart) {
      this.#hasMarkedRestart = true;
      for (const [traceId, root] of this.#index.roots) {
        if (root.ended) continue;
        root.ended = true;
        if (!root.gaps.includes('host_restart_unflushed')) root.gaps.push('host_restart_unflushed');
        this.#noteRoot(this.#index, traceId);
      }
    }
    return this.#index;
  }

  /** The budget has removed the files. The roots of this run are still open. */
  #forget(): void {
    if (this.#memory) return;
    this.#index = undefined;
    this.#hasMarkedRestart = true;
    this.#changes.emit();
  }

  async #addEntry(
    index: JournalIndex,
    span: ReadableSpan,
    anomaly: boolean,
    text: string,
  ): Promise<void> {
    const { traceId, spanId } = span.spanContext();
    const root = index.roots.get(traceId);
    if (!root) throw new Error('diagnostic_root_unknown');
    const ref = spanRef(span);
    const isPriority =
      anomaly ||
      root.spanId === spanId ||
      span.name === 'agent.turn.start' ||
      span.name === 'agent.turn.end';
    const { maxRecords, maxTurnBytes } = this.#limits;
    const bytes = this.#memory ? MEMORY_RECORD_ESTIMATED_BYTES : Buffer.byteLength(text);
    if (this.#memory) {
      this.#memory.admit(index, { ...this.#memoryLimits(), ref, bytes, isPriority });
      const limit = isPriority ? maxRecords : maxRecords * 0.75;
      if (index.entries.size >= limit) {
        this.#memory.countLoss('memory_capacity_exceeded');
        throw new Error('diagnostic_queue_limit');
      }
    } else {
      await this.#prune(index, bytes);
      if (index.entries.size >= maxRecords) throw new Error('diagnostic_queue_limit');
      const ofTurn = [...index.entries.values()].filter((entry) => entry.traceId === traceId);
      const turnBytes = ofTurn.reduce((sum, entry) => sum + entry.bytes, bytes);
      if (!isPriority && turnBytes > maxTurnBytes) throw new Error('diagnostic_quota_exceeded');
      await this.#files.writeSpan(ref, text, isPriority);
    }
    const entry: JournalEntry = {
      ref,
      traceId,
      spanId,
      parentSpanId: span.parentSpanContext?.spanId ?? '',
      fingerprint: sha256Hex(text),
      bytes,
      anomaly,
      connected: false,
      createdAt: Date.now(),
      delivery: 'pending',
    };
    index.entries.set(ref, entry);
    this.#note({ op: 'entry_add', entry });
  }

  #changeRoot(traceId: string, change: (root: JournalRoot) => void): Promise<void> {
    return this.#run(async (index) => {
      const root = index.roots.get(traceId);
      if (!root) return;
      change(root);
      this.#noteRoot(index, traceId);
      await this.#persist(index);
    });
  }

  #patch(entry: JournalEntry, patch: Partial<JournalEntry>): void {
    Object.assign(entry, patch);
    this.#note({ op: 'entry_patch', ref: entry.ref, patch });
  }

  #noteRoot({ roots }: JournalIndex, traceId: string): void {
    this.#note({ op: 'root_add', traceId, root: roots.get(traceId)! });
  }

  #note(mutation: IndexMutation): void {
    if (!this.#memory) this.#files.noteChange(mutation);
  }

  /** Stores the noted changes. */
  async #persist(index: JournalIndex): Promise<void> {
    this.#assertActive();
    if (!this.#memory) await this.#files.saveIndex(index);
    this.#changes.emit();
  }

  async #persistSnapshot(index: JournalIndex): Promise<void> {
    this.#files.requireSnapshot();
    await this.#persist(index);
  }

  /** Removes what has been kept long enough and, if space is short, what the collector has already. */
  async #prune(index: JournalIndex, neededBytes = 0): Promise<void> {
    const { retentionMs, acceptedRetentionMs, reclaimThresholdRatio, maxBytes, maxRecords } =
      this.#limits;
    const now = Date.now();
    const settled: JournalEntry[] = [];
    for (const entry of index.entries.values()) {
      const keepMs = isWaiting(entry) ? retentionMs : Math.min(retentionMs, acceptedRetentionMs);
      if (entry.createdAt + keepMs <= now) await this.#removeEntry(index, entry);
      else if (!isWaiting(entry)) settled.push(entry);
    }
    const isShort = async (): Promise<boolean> => {
      if (index.entries.size >= maxRecords * reclaimThresholdRatio) return true;
      if (this.#memory) return false;
      const used = await this.#files.measure();
      return used + neededBytes > maxBytes * reclaimThresholdRatio;
    };
    // Failures are kept longest.
    settled.sort((a, b) => Number(a.anomaly) - Number(b.anomaly) || a.createdAt - b.createdAt);
    for (const entry of settled) {
      if (!(await isShort())) break;
      await this.#removeEntry(index, entry);
    }
    this.#removeEmptyRoots(index, now - retentionMs);
  }

  async #removeEntry(index: JournalIndex, { ref }: JournalEntry): Promise<void> {
    if (!this.#memory) await this.#files.removeSpan(ref);
    this.#memory?.spans.delete(ref);
    index.entries.delete(ref);
    this.#note({ op: 'entry_remove', ref });
  }

  #removeEmptyRoots({ entries, roots }: JournalIndex, createdBefore: number): void {
    const withEntries = new Set([...entries.values()].map(({ traceId }) => traceId));
    for (const [traceId, { ended, createdAt }] of roots) {
      if (!ended || createdAt > createdBefore || withEntries.has(traceId)) continue;
      roots.delete(traceId);
      this.#note({ op: 'root_remove', traceId });
    }
  }

  #isReplayable(
    { roots }: JournalIndex,
    entry: JournalEntry,
    openTraceIds: ReadonlySet<string>,
  ): boolean {
    return (
      entry.connected &&
      isWaiting(entry) &&
      !openTraceIds.has(entry.traceId) &&
      roots.get(entry.traceId)?.ended === true &&
      (!this.#memory || this.#memory.spans.has(entry.ref))
    );
  }

  async #readSpan(entry: JournalEntry): Promise<ReadableSpan | undefined> {
    if (this.#memory) return this.#memory.spans.get(entry.ref)?.span;
    const span = restoreExportSpan((await this.#files.readSpan(entry.ref)) ?? '');
    return span && spanRef(span) === entry.ref ? span : undefined;
  }

  #switchToMemory(reason: string): void {
    const { memoryFallback } = this.#options;
    if (this.#memory || !memoryFallback) return;
    this.#memory = new JournalMemory(reason);
    this.#files.discardChanges();
    this.#index ??= emptyIndex();
    for (const entry of this.#index.entries.values()) entry.bytes = MEMORY_RECORD_ESTIMATED_BYTES;
    for (const [traceId, { ended }] of this.#index.roots) {
      if (!ended || this.#isRetained(traceId)) continue;
      this.#memory.finalizedAt.set(traceId, Date.now() - this.#retry.maxElapsedMs);
    }
    try {
      memoryFallback.onUnavailable(reason);
    } catch {
      // Whoever wants to know of it cannot prevent it.
    }
  }

  #memoryLimits() {
    const { maxBytes, maxTraceBytes } = this.#options.memoryFallback!;
    return {
      maxBytes,
      maxTraceBytes,
      maxElapsedMs: this.#retry.maxElapsedMs,
      externalUsage: this.#externalUsage,
      isRetained: this.#isRetained,
    };
  }

  #reportMemoryLosses(losses: ReadonlyMap<string, number>): void {
    const lost = Object.fromEntries([...losses].filter(([, count]) => count > 0));
    if (Object.keys(lost).length === 0) return;
    createCategoryLogger('AgentTrace').warn('Traces that were kept in memory are lost', lost);
  }
}
