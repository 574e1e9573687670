import { setImmediate } from 'node:timers/promises';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import { isCurrent, type LocalArtifactHostContext } from './contexts.ts';
import type { ArtifactDeliveryRepository, DeliveredFile } from './delivery-repository.ts';
import type { Build, IndexEntry, LocalArtifactIndexRepository } from './index-repository.ts';
import { inspectLocalArtifactFile } from './inspect-file.ts';
import { artifactQueryErrorFields, ArtifactQueryDiagnostics } from './query-diagnostics.ts';

const log = createCategoryLogger('ArtifactSpace');
const rebuildIntervalMs = 60_000;
const inspectionBatchSize = 32;

interface Deps {
  repository: LocalArtifactIndexRepository;
  deliveries: ArtifactDeliveryRepository;
  isSecret: (file: string) => Promise<boolean>;
}

/** Keeps the local artifact index up to date. The work for one scope runs in order. */
export class LocalArtifactIndexService {
  readonly #deps: Deps;
  readonly #changed = new Emitter();
  readonly #mutex = new KeyedMutex<string>();
  readonly #rebuilds = new SingleFlight<string, void>();
  readonly #rebuildQueryIds = new Map<string, string>();
  readonly #rebuiltAt = new Map<string, number>();
  readonly #queued = new Map<string, LocalArtifactHostContext>();
  #generation = 0;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  readonly onChanged = this.#changed.on;

  /** Builds the index if the scope has none yet. */
  async ensureBuilt(context: LocalArtifactHostContext): Promise<void> {
    if (!this.#deps.repository.getActive(context.scopeKey)) await this.rebuild(context);
  }

  /** Rebuilds the index unless that was just done, to notice files that were changed by other programs. */
  async refresh(context: LocalArtifactHostContext): Promise<void> {
    if (Date.now() - (this.#rebuiltAt.get(context.operationKey) ?? 0) > rebuildIntervalMs)
      await this.rebuild(context);
  }

  rebuild(context: LocalArtifactHostContext): Promise<void> {
    const { operationKey, scopeKey } = context;
    const diagnostics = new ArtifactQueryDiagnostics();
    const running = this.#rebuildQueryIds.get(operationKey);
    if (running) diagnostics.joined(running);
    return this.#rebuilds.run(operationKey, async () => {
      this.#rebuildQueryIds.set(operationKey, diagnostics.queryId);
      try {
        await this.#mutex.run(scopeKey, () =>
          diagnostics.run(
            'rebuild',
            () => this.#build(context),
            (sessions) => ({ sessions }),
          ),
        );
      } finally {
        this.#rebuildQueryIds.delete(operationKey);
      }
      this.#rebuiltAt.set(operationKey, Date.now());
      this.#changed.emit();
    });
  }

  /** Indexes one conversation again. Calls for one that is still waiting are merged. Never rejects. */
  async enqueue(subChatId: string, context: LocalArtifactHostContext): Promise<void> {
    const isWaiting = this.#queued.has(subChatId);
    this.#queued.set(subChatId, context);
    if (isWaiting) return;
    try {
      await this.#mutex.run(context.scopeKey, async () => {
        const latest = this.#queued.get(subChatId);
        this.#queued.delete(subChatId);
        const build = latest && this.#deps.repository.getActive(latest.scopeKey);
        if (!build) return;
        await this.#indexSessions(build, latest, subChatId);
        this.#changed.emit();
      });
    } catch (error) {
      log.warn('Failed to index the files of a conversation', artifactQueryErrorFields(error));
    }
  }

  /** Drops the waiting work of identities that are no longer signed in. */
  invalidateStale(): void {
    for (const [subChatId, context] of this.#queued)
      if (!isCurrent(context)) this.#queued.delete(subChatId);
  }

  /** Drops waiting work, and stops running work before its next write. */
  dispose(): void {
    this.#generation += 1;
    this.#queued.clear();
  }

  async #build(context: LocalArtifactHostContext): Promise<number> {
    const { repository } = this.#deps;
    const build = context.run(() => repository.createBuild(context.scopeKey));
    try {
      const count = await this.#indexSessions(build, context);
      context.run(() => repository.publish(build));
      return count;
    } catch (error) {
      repository.discard(build);
      throw error;
    }
  }

  async #indexSessions(
    build: Build,
    context: LocalArtifactHostContext,
    only?: string,
  ): Promise<number> {
    const { deliveries, repository } = this.#deps;
    const generation = this.#generation;
    let after: string | undefined;
    for (let count = 0; ;) {
      const sessions = context.run(() => deliveries.list(after, only, context.namespace));
      if (sessions.length === 0) return count;
      for (const { id, name, chatName } of sessions) {
        const entries = await this.#readEntries(id, name ?? chatName, context);
        // A long run of conversations without files must not block the main process.
        await setImmediate();
        if (generation !== this.#generation) throw new Error('The artifact index was stopped');
        context.run(() => repository.replaceSession(build, { subChatId: id, entries }));
        after = id;
        count += 1;
      }
    }
  }

  async #readEntries(
    subChatId: string,
    sessionName: string | null,
    context: LocalArtifactHostContext,
  ): Promise<IndexEntry[]> {
    const { deliveries, isSecret } = this.#deps;
    // The conversation may have been deleted since it was listed.
    const files = context.run(() =>
      deliveries
        .list(undefined, subChatId, context.namespace)
        .flatMap(({ id }) => deliveries.listFiles(id)),
    );
    const inspect = async ({ path: filePath, isCreated }: DeliveredFile): Promise<IndexEntry[]> => {
      const file = await inspectLocalArtifactFile(filePath, context);
      if (!file || (await context.run(() => isSecret(file.canonicalPath)))) return [];
      return [{ file, sources: [{ subChatId, filePath, sessionName, isCreated }] }];
    };
    const entries: IndexEntry[] = [];
    for (let start = 0; start < files.length; start += inspectionBatchSize) {
      entries.push(
        ...(await Promise.all(files.slice(start, start + inspectionBatchSize).map(inspect))).flat(),
      );
    }
    return entries;
  }
}
