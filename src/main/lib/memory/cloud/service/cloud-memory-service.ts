import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import { untilAborted } from '#shared/async/abort.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { errorName } from '#shared/errors.ts';
import type { CloudCore, CloudRecord, PersonaConfig } from '#shared/memory/cloud-records.ts';
import type { MemoryTarget } from '#shared/memory/memory-records.ts';
import type { CloudCoreSnapshot } from '../../cloud-memory.ts';
import {
  type CloudMemoryService as CloudMemoryAccessService,
  CloudMemoryIdentityPendingError,
  type CloudReflectionResult,
} from '../../cloud-memory-access.ts';
import type { CloudMemoryClient } from '../client/cloud-memory-client.ts';
import type { CloudSnapshot } from '../client/snapshot.ts';
import { withCloudMemoryDeadline } from '../deadline.ts';
import { ApiTransportError, CloudMemoryError, isTimeout } from '../errors.ts';
import type { CloudMemorySnapshotStore } from '../replica/snapshot-store.ts';
import {
  createEditorStep,
  type EditorStep,
  findStepRejection,
  isOvertaken,
  orderSteps,
  sendEditorStep,
} from './editor-writes.ts';
import { type EditorPersona, PersonaEditor } from './persona-editor.ts';
import {
  ReflectionCommits,
  type ReflectionOutcome,
  type ReflectionPlan,
  type ResumeContext,
} from './reflection-commits.ts';

export interface CloudReflectionRequest {
  reviewId: string;
  target: MemoryTarget;
  signal?: AbortSignal;
}

interface Deps {
  client: CloudMemoryClient;
  store: CloudMemorySnapshotStore;
  /** Returns whether the account may use the service at the moment. The local copy stays readable without it. */
  isEnabled: () => boolean;
  /** Finds out whether `isEnabled` still holds, for example after a start without a network. */
  checkAccess?: () => Promise<void>;
  /** Throws if the identity has changed, or a `CloudMemoryIdentityPendingError` until it is confirmed. */
  assertConfirmed: () => void;
  /** Schedules a `sync`. */
  requestSync: () => void;
  reflect?: (
    service: CloudMemoryService,
    request: CloudReflectionRequest,
  ) => Promise<CloudReflectionResult>;
  /** Called after the local copy has changed. */
  onPublished?: (snapshot: CloudSnapshot) => Promise<void>;
}

/** An entry of the core that a reflection may change. */
export interface CoreRecord extends Pick<CloudRecord, 'id' | 'version' | 'metadata'> {
  scope: MemoryTarget;
  content: string;
}

/** How long turns use the local copy without asking whether it is current. */
const freshMs = 30_000;
const maxEditAttempts = 3;
const unavailableCodes = new Set(['HTTP_ERROR', 'SERVICE_UNAVAILABLE', 'STORAGE_UNAVAILABLE']);

const log = createCategoryLogger('CloudMemory');

/** Owns an agent's copy of its cloud memory and everything that this device changes there. */
export class CloudMemoryService implements CloudMemoryAccessService {
  readonly client: CloudMemoryClient;
  readonly store: CloudMemorySnapshotStore;
  readonly #deps: Deps;
  readonly #lifetime = new AbortController();
  readonly #queue = new KeyedMutex<'operation' | 'refresh'>();
  readonly #reflections: ReflectionCommits;
  readonly #persona: PersonaEditor;
  /** When the local copy was last known to be current, in milliseconds since the epoch. */
  syncedAt: number | undefined;
  #checkedAt = -Infinity;

  constructor(deps: Deps) {
    this.#deps = deps;
    this.client = deps.client;
    this.store = deps.store;
    this.#reflections = new ReflectionCommits({
      ...deps,
      lifetime: this.#lifetime.signal,
      refresh: () => this.refresh(true),
    });
    this.#persona = new PersonaEditor(this, deps);
  }

  get lifetime(): AbortSignal {
    return this.#lifetime.signal;
  }

  /** The tag of the core that the local copy has. */
  get etag(): string | undefined {
    return this.store.snapshot()?.coreETag;
  }

  /** Returns when the service was last asked, in milliseconds since the epoch. */
  lastCheckedAt(): number {
    return this.#checkedAt;
  }

  dispose(): void {
    this.#lifetime.abort(new DOMException('Cloud memory was closed', 'AbortError'));
  }

  requestSync(): void {
    this.#deps.requestSync();
  }

  getDirectory(): string {
    return this.store.directory();
  }

  getCore(): CloudCoreSnapshot | undefined {
    const snapshot = this.store.snapshot();
    if (!snapshot) return undefined;
    return {
      files: snapshot.core.files.map(({ path }) => ({
        path,
        rows: snapshot.records
          .filter(({ source }) => source?.path === path)
          .map(({ memory, metadata, source, created_at: createdAt = 0 }) => ({
            entry: { from: source!.from, importance: metadata.importance ?? 'normal', createdAt },
            content: memory,
          })),
      })),
    };
  }

  /** Brings the local copy up to date. Without `force` a recent one is used as it is. */
  refresh(force = false, signal: AbortSignal = this.lifetime): Promise<CloudCore> {
    return this.#queue.run('refresh', async () => {
      signal.throwIfAborted();
      this.#deps.assertConfirmed();
      const known = this.store.snapshot();
      const isFresh = !this.store.hasDirty() && Date.now() - this.#checkedAt < freshMs;
      if (known && (!this.#deps.isEnabled() || (!force && isFresh))) return known.core;
      await this.#assertEnabled();
      const generation = this.store.dirty;
      // Also counts if it fails, so that not every turn waits for an unreachable service.
      this.#checkedAt = Date.now();
      const snapshot = await this.client.synchronizedSnapshot(known, signal);
      await this.#publish(snapshot);
      await this.store.clearDirty(generation);
      this.syncedAt = Date.now();
      return snapshot.core;
    });
  }

  async sync(force: boolean, _reason: string, timeoutMs: number): Promise<void> {
    await withCloudMemoryDeadline(this.lifetime, timeoutMs, (signal) =>
      untilAborted(this.refresh(force, signal), signal),
    );
  }

  /** Resolves if there is memory to read, from the service or from an earlier copy. */
  async readable(): Promise<void> {
    try {
      await this.refresh();
    } catch (error) {
      this.#deps.assertConfirmed();
      const isUnreachable =
        error instanceof ApiTransportError ||
        isTimeout(error) ||
        (error instanceof CloudMemoryError &&
          (error.status === 503 || error.status === 504) &&
          unavailableCodes.has(error.code));
      if (!isUnreachable || !this.store.snapshot() || !this.store.healthy()) throw error;
    }
  }

  reflectionSnapshot() {
    return this.#exclusive(async () => {
      await this.#assertEnabled();
      await this.refresh(true);
      const snapshot = this.store.snapshot();
      if (!snapshot?.publishedState) throw new CloudMemoryError('MISSING_STATE_BASELINE');
      const { memory, user } = await this.client.coreQuota(snapshot, this.lifetime);
      return {
        limits: { memory: memory.limits, user: user.limits },
        usage: { memory: memory.usage, user: user.usage },
        verified: { memory: memory.verified, user: user.verified },
        coreETag: snapshot.coreETag,
        datasetId: snapshot.publishedState.dataset_id,
        records: toCoreRecords(snapshot.records),
      };
    });
  }

  /** Lets a model tidy the core. */
  async runReflection(request: CloudReflectionRequest): Promise<CloudReflectionResult> {
    await this.#assertEnabled();
    if (!this.#deps.reflect) throw new CloudMemoryError('REFLECTION_UNAVAILABLE');
    return this.#deps.reflect(this, request);
  }

  /** Applies a plan once per key. */
  commitReflection(
    plan: ReflectionPlan,
    key: string,
    resumeContext?: ResumeContext,
  ): Promise<ReflectionOutcome> {
    // The caller may change its plan while this waits.
    const copy = structuredClone(plan);
    return this.#exclusive(async () => {
      await this.#assertEnabled();
      return this.#reflections.commit(copy, key, resumeContext);
    });
  }

  rearmRejectedMigration(plan: ReflectionPlan, key: string): Promise<void> {
    return this.#exclusive(async () => {
      if (this.#deps.isEnabled()) await this.#reflections.rearm(plan, key);
    });
  }

  pendingReflection() {
    const pending = this.#reflections.pending();
    return pending && { ...pending, datasetId: pending.operation.reflection.datasetId };
  }

  recoverReflection(assertEnabled: () => void): Promise<ReflectionOutcome | undefined> {
    return this.#exclusive(async () => {
      const pending = this.#reflections.pending();
      return pending && this.#reflections.resume(pending.key, { assertAllowed: assertEnabled });
    });
  }

  /** Returns the steps in the order in which to send them. Throws `CAPACITY_EXCEEDED` if they do not fit. */
  async validateCoreEditorQuota(
    scope: MemoryTarget,
    steps: readonly EditorStep[],
  ): Promise<readonly EditorStep[]> {
    if (steps.length === 0) return steps;
    const snapshot = this.store.snapshot();
    if (!snapshot || this.store.hasDirty()) {
      throw new CloudMemoryError('REPLICA_CHANGED', { status: 503 });
    }
    const records = snapshot.records.filter((record) => record.scope === scope);
    const quota = await this.client.coreQuota(snapshot, this.lifetime);
    if (findStepRejection(scope, steps, records, quota)) {
      throw new CloudMemoryError('CAPACITY_EXCEEDED', { status: 400 });
    }
    return orderSteps(steps, records);
  }

  writeEditorStep(step: EditorStep): Promise<unknown> {
    return sendEditorStep(this.client, step, this.lifetime);
  }

  /**
   * Applies what `plan` makes of the current copy. It plans again if another device changes the same entries
   * meanwhile. Nothing is sent if it plans nothing.
   */
  edit(plan: (snapshot: CloudSnapshot) => EditorStep[], scope?: MemoryTarget): Promise<void> {
    return this.#exclusive(async () => {
      await this.#assertEnabled();
      for (let attempt = 1; ; attempt += 1) {
        await this.refresh(true);
        try {
          await this.#send(plan(this.store.snapshot()!), scope);
          return;
        } catch (error) {
          if (attempt >= maxEditAttempts || !isOvertaken(error)) throw error;
        }
      }
    });
  }

  /** A write that the service has accepted stays a success, even if the local copy gets it later. */
  async refreshAfterCommittedWrite(): Promise<void> {
    try {
      await this.refresh(true);
    } catch (error) {
      this.#assertCurrentOrPending();
      const facts = error instanceof CloudMemoryError && {
        code: error.code,
        requestId: error.requestId,
      };
      log.warn('memory.saved_sync_deferred', { errorName: errorName(error), ...facts });
      this.requestSync();
    }
  }

  /** Returns the persona as the memory editor shows it. */
  readPersonaForEditor(): Promise<EditorPersona | undefined> {
    return this.#exclusive(() => this.#persona.read());
  }

  /** Replaces the persona that the cloud keeps at the moment. */
  savePersona(content: string): Promise<PersonaConfig> {
    return this.#exclusive(async () => {
      await this.#assertEnabled();
      return this.#persona.replace(content);
    });
  }

  /** Stores the persona unless it has changed since the given version. */
  saveConfiguredPersona(
    content: string,
    configVersion: string,
    beforeSend?: () => void,
  ): Promise<PersonaConfig> {
    return this.#persona.save(content, configVersion, beforeSend);
  }

  /** Puts a newer persona into the local copy. */
  publishPersonaConfig(personaConfig: PersonaConfig): Promise<void> {
    // A refresh that began earlier would put the old one back.
    return this.#queue.run('refresh', async () => {
      const snapshot = this.store.snapshot();
      const isKnown = snapshot?.personaConfig?.config_version === personaConfig.config_version;
      if (snapshot && !isKnown) await this.#publish({ ...snapshot, personaConfig });
    });
  }

  removeSessions(sessionIds: readonly string[]): Promise<void> {
    return this.#exclusive(async () => {
      await this.#assertEnabled();
      for (const id of new Set(sessionIds)) {
        const filters = { scope: 'daily', source_session_id: id } as const;
        for (const record of await this.client.list(filters, false, this.lifetime)) {
          const key = `remove_${canonicalJsonDigest([record.id, record.version])}`;
          await this.client.write(createEditorStep(record, undefined, key), this.lifetime);
        }
      }
      await this.refresh(true);
    });
  }

  /** Deletes the texts of earlier reflections. An unfinished one is dropped. */
  forgetOperations(): Promise<void> {
    return this.#exclusive(() => this.store.clearOperations());
  }

  async #send(planned: readonly EditorStep[], scope: MemoryTarget | undefined): Promise<void> {
    const steps = scope ? await this.validateCoreEditorQuota(scope, planned) : planned;
    if (steps.length === 0) return;
    await this.store.markDirty();
    try {
      for (const step of steps) await this.writeEditorStep(step);
    } finally {
      await this.refreshAfterCommittedWrite();
    }
  }

  async #publish(snapshot: CloudSnapshot): Promise<void> {
    if (snapshot === this.store.snapshot()) return;
    await this.store.saveSnapshot(snapshot);
    await this.#deps.onPublished?.(snapshot);
  }

  #exclusive<Result>(work: () => Promise<Result>): Promise<Result> {
    return this.#queue.run('operation', work);
  }

  async #assertEnabled(): Promise<void> {
    if (!this.#deps.isEnabled()) await this.#deps.checkAccess?.();
    if (!this.#deps.isEnabled()) {
      throw new CloudMemoryError('CLOUD_MEMORY_DISABLED', { status: 403 });
    }
  }

  #assertCurrentOrPending(): void {
    try {
      this.#deps.assertConfirmed();
    } catch (error) {
      if (!(error instanceof CloudMemoryIdentityPendingError)) throw error;
      error.assertIdentity();
    }
  }
}

function toCoreRecords(records: readonly CloudRecord[]): CoreRecord[] {
  return records.flatMap(({ id, version, metadata, scope, memory }) =>
    scope === 'memory' || scope === 'user'
      ? [{ id, version, metadata, scope, content: memory }]
      : [],
  );
}
