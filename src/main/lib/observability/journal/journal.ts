import { lstat, readdir, readFile } from 'node:fs/promises';
import path from 'node:path';
import type { ReadableSpan } from '@opentelemetry/sdk-trace-base';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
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
import { agentTraceExportSpan } from './export-form.ts';
import {
  appendMutations,
  emptyIndex,
  INDEX_FILE,
  INDEX_LOG_FILE,
  type IndexMutation,
  isWaiting,
  type JournalEntry,
  type JournalIndex,
  type JournalRoot,
  readIndex,
  snapshotText,
} from './journal-index.ts';
import { JournalMemory, MEMORY_RECORD_ESTIMATED_BYTES } from './journal-memory.ts';
import { DiagnosticStorageBudget } from './storage-budget.ts';
import { restoreExportSpan, serializeSpan, summarizeStoredSpan } from './stored-span.ts';

const attemptLeaseMs = 5000;
const RECONCILE_INTERVAL_MS = 60 * 60 * 1000;
const RECONCILE_STABLE_MS = 10 * 60 * 1000;
const maxGaps = 16;
const maxReasons = 16;
const maxSessionRoots = 50;
const maxSessionBytes = 4 * 1024 * 1024;
const dataFile = /^[0-9a-f]{32}-[0-9a-f]{16}\.json$/;
const temporarySuffix = /\.[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}\.tmp$/;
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
  readonly #scope: string;
  readonly #directory: string;
  readonly #budget: DiagnosticStorageBudget;
  readonly #unregister: Dispose;
  readonly #queue = new KeyedMutex();
  #changes = new Emitter();
  #index: JournalIndex | undefined;
  #memory: JournalMemory | undefined;
  /** Changes of the index, as lines of its log, that are not on disk yet. */
  #unsaved: string[] = [];
  /** Set if the log on disk cannot be continued. */
  #needsSnapshot = false;
  #hasPrivacyMarker = false;
  #hasMarkedRestart = false;
  #reconciledAt = -Infinity;
  #preparing: Promise<void> | undefined;
  #isClosed = false;
  #externalUsage: (traceId?: string) => number = () => 0;
  #isRetained: (traceId: string) => boolean = () => false;

  constructor(options: JournalOptions, scopeId = sha256Hex(options.scope)) {
    if (!/^[0-9a-f]{64}$/.test(scopeId)) throw new Error('diagnostic_scope_invalid');
    this.#options = options;
    this.#retry = { ...AGENT_TRACE_RETRY_DEFAULTS, ...options.retry };
    this.#limits = { ...AGENT_TRACE_JOURNAL_DEFAULTS, ...options.limits };
    this.#scope = scopeId;
    this.#directory = path.join(options.directory, scopeId);
    this.#budget = DiagnosticStorageBudget.forDirectory(options.directory);
    this.#unregister = this.#budget.registerScope(scopeId, () => this.#forget());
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
      await this.#write(this.#fileOf(ref), text, entry.anomaly);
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
      for (const entry of this.#entriesOf(index, refs)) {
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
        this.#releaseSettled(entry);
      }
      if (this.#unsaved.length > 0) await this.#persist(index);
    });
  }

  selectDelivery(refs: readonly string[]): Promise<{ ready: string[]; stopped: string[] }> {
    return this.#run(async (index) => {
      const now = Date.now();
      const ready: string[] = [];
      const stopped: string[] = [];
      let hasStopped = false;
      for (const entry of this.#entriesOf(index, refs)) {
        if (this.#stopExhausted(entry, now)) hasStopped = true;
        if (!isWaiting(entry)) {
          stopped.push(entry.ref);
        } else if ((entry.nextAttemptAt ?? 0) <= now) {
          if (this.#memory) entry.firstAttemptAt ??= now;
          ready.push(entry.ref);
        }
      }
      if (hasStopped) await this.#persistSnapshot(index);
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
      const now = Date.now();
      const { maxElapsedMs } = this.#retry;
      let deadline = now + maxElapsedMs;
      let hasChanged = false;
      const ready: string[] = [];
      const stopped: string[] = [];
      for (const ref of refs) {
        const entry = index.entries.get(ref);
        if (!entry) {
          (extraRefs.includes(ref) ? ready : stopped).push(ref);
          continue;
        }
        if (this.#stopExhausted(entry, now)) hasChanged = true;
        if (!isWaiting(entry)) {
          stopped.push(ref);
          continue;
        }
        if ((entry.nextAttemptAt ?? 0) > now) continue;
        entry.firstAttemptAt ??= now;
        entry.attempts = (entry.attempts ?? 0) + 1;
        entry.nextAttemptAt = now + attemptLeaseMs;
        deadline = Math.min(deadline, entry.firstAttemptAt + maxElapsedMs);
        hasChanged = true;
        ready.push(ref);
      }
      if (hasChanged) await this.#persistSnapshot(index);
      this.#assertActive();
      assertWanted();
      return { ready, stopped, remainingMs: Math.max(0, deadline - Date.now()) };
    });
  }

  completeAttempt(refs: readonly string[], result: DeliveryResult): Promise<void> {
    return this.#run(async (index) => {
      const now = Date.now();
      const { delivery, reason, retryAfterMs = this.#retry.initialDelayMs } = result;
      let hasChanged = false;
      for (const entry of this.#entriesOf(index, refs)) {
        if (entry.delivery === 'collector_accepted') continue;
        Object.assign(entry, { delivery, connected: true, deliveryReason: reason });
        if (delivery === 'collector_accepted') entry.acceptedAt ??= now;
        // Otherwise a computer without a network would give up within minutes.
        if (result.isAway && entry.attempts) entry.attempts -= 1;
        entry.nextAttemptAt = now + Math.max(0, retryAfterMs);
        this.#stopExhausted(entry, now);
        this.#releaseSettled(entry);
        hasChanged = true;
      }
      if (hasChanged) await this.#persistSnapshot(index);
    });
  }

  readDue(openTraceIds: ReadonlySet<string>, limit: number): Promise<ReadableSpan[]> {
    return this.#run(async (index) => {
      const now = Date.now();
      const due: ReadableSpan[] = [];
      for (const entry of index.entries.values()) {
        if (due.length >= limit) break;
        const isDue = this.#isReplayable(index, entry, openTraceIds);
        if (!isDue || (entry.nextAttemptAt ?? 0) > now || this.#exhaustion(entry, now)) continue;
        const span = await this.#readSpan(entry);
        if (span) due.push(span);
        else this.#patch(entry, { delivery: 'paused', deliveryReason: 'record_unreadable' });
      }
      if (this.#unsaved.length > 0) await this.#persist(index);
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
      if (this.#memory) this.#stopExhausted(entry, now);
      if (!this.#isReplayable(index, entry, openTraceIds) || this.#exhaustion(entry, now)) continue;
      const lastAt =
        entry.firstAttemptAt === undefined ? Infinity : entry.firstAttemptAt + maxElapsedMs;
      const at = Math.max(now, entry.nextAttemptAt ?? 0);
      if (this.#memory) {
        next = Math.min(next, at, lastAt);
        continue;
      }
      const storedAt = Math.max(at, this.#budget.retryAt);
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
          const text = bytes > maxSessionBytes ? undefined : await this.#readText(entry);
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
      if (isActive && this.#index && this.#hasUnsavedChanges) await this.#persist(this.#index);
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
    this.#unregister();
    this.#changes = new Emitter();
    this.#memory?.clear();
  }

  get #hasUnsavedChanges(): boolean {
    return this.#unsaved.length > 0 || this.#needsSnapshot;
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
      await this.#ensurePrivacyMarker();
    } catch (error) {
      const isUnusable =
        unusableDirectory.has(errorCode(error) ?? '') ||
        errorMessage(error) === 'diagnostic_directory_invalid';
      if (!isUnusable || !this.#options.memoryFallback) throw error;
      this.#switchToMemory('secure_storage_unavailable');
      return;
    }
    const index = await this.#loadOrReset();
    await this.#reconcile(index);
    await this.#budget.removeOldScopes(this.#limits.maxBytes, this.#limits.retentionMs);
    await this.#prune(index);
    if (this.#hasUnsavedChanges) await this.#persist(index);
  }

  async #loadOrReset(): Promise<JournalIndex> {
    try {
      return await this.#load();
    } catch (error) {
      const failure = journalFailureCode(error);
      // Without its index nothing in the directory can be delivered. The next preparation begins anew.
      if (failure === 'index_invalid' || failure === 'index_limit') {
        await this.#budget.reset(this.#scope);
      }
      throw error;
    }
  }

  async #load(markRestart = true): Promise<JournalIndex> {
    if (!this.#index && this.#memory) this.#index = emptyIndex();
    if (!this.#index) {
      const { index, isTorn } = await readIndex(this.#directory, this.#scope);
      this.#index = index;
      // The next line would join the incomplete one, and both would be lost.
      if (isTorn) this.#needsSnapshot = true;
    }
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
    this.#unsaved = [];
    this.#needsSnapshot = false;
    this.#hasPrivacyMarker = false;
    this.#reconciledAt = -Infinity;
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
      await this.#write(this.#fileOf(ref), text, isPriority);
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
    if (!this.#memory) this.#unsaved.push(`${JSON.stringify(mutation)}\n`);
  }

  /** Stores the noted changes. */
  async #persist(index: JournalIndex): Promise<void> {
    this.#assertActive();
    if (!this.#memory) await this.#store(index);
    this.#changes.emit();
  }

  async #persistSnapshot(index: JournalIndex): Promise<void> {
    this.#needsSnapshot = true;
    await this.#persist(index);
  }

  async #store(index: JournalIndex): Promise<void> {
    await this.#ensurePrivacyMarker();
    if (!this.#needsSnapshot) {
      const lines = this.#unsaved.join('');
      if (lines === '') return;
      // A write that fails may leave half a line.
      this.#needsSnapshot = true;
      const size = await this.#budget.admit(
        {
          scope: this.#scope,
          file: path.join(this.#directory, INDEX_LOG_FILE),
          bytes: Buffer.byteLength(lines),
          isAppended: true,
          maxBytes: this.#limits.maxBytes,
          cooldownMs: this.#retry.cooldownMs,
        },
        () => appendMutations(this.#directory, lines),
      );
      this.#unsaved = [];
      this.#needsSnapshot = size > this.#limits.indexLogMaxBytes;
      if (!this.#needsSnapshot) return;
    }
    const text = await snapshotText(this.#directory, this.#scope, index);
    await this.#write(path.join(this.#directory, INDEX_FILE), text, true);
    await this.#budget.remove(this.#scope, path.join(this.#directory, INDEX_LOG_FILE));
    this.#unsaved = [];
    this.#needsSnapshot = false;
  }

  async #write(file: string, text: string, isPrivileged: boolean): Promise<void> {
    this.#assertActive();
    await this.#ensurePrivacyMarker();
    const { maxBytes } = this.#limits;
    // A small budget must not consist of its reserve.
    const reserve = Math.min(this.#limits.exceptionReserveBytes, maxBytes / 4);
    await this.#budget.admit(
      {
        scope: this.#scope,
        file,
        bytes: Buffer.byteLength(text),
        maxBytes: isPrivileged ? maxBytes : maxBytes - reserve,
        cooldownMs: this.#retry.cooldownMs,
      },
      () =>
        writeFileAtomic(file, text, {
          temporaryPrefix: `${path.basename(file)}.`,
          beforePublish: () => this.#assertActive(),
        }),
    );
  }

  async #ensurePrivacyMarker(): Promise<void> {
    if (this.#hasPrivacyMarker) return;
    await this.#budget.ensurePrivacyMarker(this.#scope);
    this.#hasPrivacyMarker = true;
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
      const used = await this.#budget.measure(this.#scope);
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
    if (!this.#memory) await this.#budget.remove(this.#scope, this.#fileOf(ref));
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

  /** Removes files that a crash has left without an entry. */
  async #reconcile({ entries }: JournalIndex): Promise<void> {
    const now = Date.now();
    if (this.#reconciledAt + RECONCILE_INTERVAL_MS > now) return;
    this.#reconciledAt = now;
    const isOurs = (name: string): boolean =>
      dataFile.test(name) || name === INDEX_FILE || name === INDEX_LOG_FILE;
    for (const name of await readdir(this.#directory)) {
      const isLeftover = temporarySuffix.test(name)
        ? isOurs(name.replace(temporarySuffix, ''))
        : dataFile.test(name) && !entries.has(path.basename(name, '.json'));
      if (!isLeftover) continue;
      const file = path.join(this.#directory, name);
      try {
        const found = await lstat(file);
        if (found.isFile() && found.mtimeMs + RECONCILE_STABLE_MS <= now) {
          await this.#budget.remove(this.#scope, file);
        }
      } catch {
        // The next run tries again.
      }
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

  #exhaustion(entry: JournalEntry, now: number): string | undefined {
    const { maxAttempts, maxElapsedMs } = this.#retry;
    if ((entry.attempts ?? 0) >= maxAttempts) return 'attempts_exhausted';
    if (entry.firstAttemptAt !== undefined && entry.firstAttemptAt + maxElapsedMs <= now) {
      return 'time_exhausted';
    }
    return entry.createdAt + this.#limits.retentionMs <= now ? 'retention_exceeded' : undefined;
  }

  #stopExhausted(entry: JournalEntry, now: number): boolean {
    const reason = isWaiting(entry) && this.#exhaustion(entry, now);
    if (!reason) return false;
    Object.assign(entry, { delivery: 'paused', deliveryReason: reason });
    this.#releaseSettled(entry);
    return true;
  }

  #releaseSettled(entry: JournalEntry): void {
    if (!isWaiting(entry)) this.#memory?.spans.delete(entry.ref);
  }

  #entriesOf({ entries }: JournalIndex, refs: readonly string[]): JournalEntry[] {
    return refs.map((ref) => entries.get(ref)).filter((entry) => entry !== undefined);
  }

  #fileOf(ref: string): string {
    return path.join(this.#directory, `${ref}.json`);
  }

  async #readSpan(entry: JournalEntry): Promise<ReadableSpan | undefined> {
    if (this.#memory) return this.#memory.spans.get(entry.ref)?.span;
    const span = restoreExportSpan((await this.#readText(entry)) ?? '');
    return span && spanRef(span) === entry.ref ? span : undefined;
  }

  async #readText({ ref }: JournalEntry): Promise<string | undefined> {
    return readFile(this.#fileOf(ref), 'utf8').catch(() => undefined);
  }

  #switchToMemory(reason: string): void {
    const { memoryFallback } = this.#options;
    if (this.#memory || !memoryFallback) return;
    this.#memory = new JournalMemory(reason);
    this.#unsaved = [];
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
