import path from 'node:path';
import { isPathInside } from '#platform/system/path-inside.ts';
import { DeadlineError, withDeadline } from '#shared/async/deadline.ts';
import { errorCode, errorMessage, errorName } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { skillDocumentPath } from '../../skills/skill-document.ts';
import { PluginRuntimeSourceChurnError, SourceChanges } from './source-changes.ts';
import type { SourceCatalogState, SourceDirectory } from './source-catalogue.ts';
import { CatalogRefreshes } from './catalog-refreshes.ts';
import { ContentWatcher, healthProbeTimeoutMs } from './content-watcher.ts';
import { ManagedWrites } from './managed-writes.ts';
import { ReadySignal } from './ready-signal.ts';
import { RootIdentityCheck } from './root-identity-check.ts';
import { SkillChecks } from './skill-checks.ts';
import type { OnSourceEvent, SourceWatcher } from './watch-directories.ts';
import { deriveWatchRoot, describeSourceDirectories } from './watch-root.ts';

type WatcherState = 'idle' | 'starting' | 'ready' | 'degraded' | 'disposed';

interface Deps {
  platform?: string;
  watchWindows?: (root: string, onEvent: OnSourceEvent) => SourceWatcher;
  log: CategoryLogger;
}

const churnLimitMs = 5000;

/**
 * Knows whether the skills and plugins on disk have changed, so that turns can reuse what they have read before.
 * Watching only speeds up the answer: `synchronizePluginRuntimeSourceCatalogForTurn` compares the files themselves.
 */
export class PluginRuntimeSourceWatchers {
  readonly #deps: Deps;
  readonly #changes: SourceChanges;
  readonly #managedWrites = new ManagedWrites();
  readonly #skillChecks = new SkillChecks({
    getStamps: () => this.#refreshes.catalog?.skillStamps,
    setStamps: (skillStamps) => {
      const { catalog } = this.#refreshes;
      if (catalog) this.#refreshes.catalog = { ...catalog, skillStamps };
    },
    onChanged: (relativePath) =>
      this.markSourceChanged('watch-event-runtime-entry', relativePath, 'skill', true),
  });
  #state: WatcherState = 'idle';
  #directories: readonly SourceDirectory[] = [];
  #root: string | undefined;
  readonly #rootIdentity = new RootIdentityCheck((error) => this.markSourceWatchersDegraded(error));
  /** Callbacks that were started under an earlier epoch are ignored. */
  #epoch = 0;
  #ready = new ReadySignal();
  readonly #watcher: ContentWatcher;
  readonly #refreshes = new CatalogRefreshes((kind) =>
    this.markSourceChanged('catalog-changed', undefined, kind, true),
  );
  /** The reads and probes that a managed write has to wait for. */
  readonly #activeWork = new Set<Promise<unknown>>();

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#changes = new SourceChanges(deps.log);
    this.#watcher = new ContentWatcher({
      ...deps,
      platform: this.#platform,
      onChange: (relativePath) => this.#onEvent(relativePath),
      onError: (error) => this.markSourceWatchersDegraded(error),
    });
  }

  get state(): WatcherState {
    return this.#state;
  }

  get sourceGeneration(): number {
    return this.#changes.sourceGeneration;
  }

  /** Identifies the sources' content at the last synchronisation. It is undefined if that is not known. */
  get revision(): SourceCatalogState['fingerprintsByKind'] | undefined {
    return this.canReusePluginRuntimeRevisionCache()
      ? this.#refreshes.catalog?.fingerprintsByKind
      : undefined;
  }

  /** Declares the directories whose skills and plugins agents may get, and watches them. */
  async watchPluginRuntimeSources(directories: readonly string[]): Promise<void> {
    if (this.#isFinal) return;
    try {
      const next = describeSourceDirectories(directories);
      const isSame =
        next.length === this.#directories.length &&
        next.every(({ path: directory }, index) => directory === this.#directories[index]?.path);
      if (!isSame) this.#replaceDirectories(next);
    } catch (error) {
      this.markSourceWatchersDegraded(error);
    }
    this.ensureSourceWatchersStarted();
  }

  async waitForPluginRuntimeSourceWatcherReady(): Promise<boolean> {
    return this.#waitUntilReady(() => healthProbeTimeoutMs);
  }

  /** Throws `PluginRuntimeSourceChurnError` if the sources keep changing. */
  async waitForPluginRuntimeSourceSettled(): Promise<void> {
    const isSettled = (): boolean =>
      !this.#changes.settling && this.#skillChecks.pending.length === 0;
    if (isSettled()) return;
    try {
      await withDeadline(churnLimitMs, async (signal) => {
        while (!isSettled() && !signal.aborted) {
          await Promise.all([this.#changes.settling, ...this.#skillChecks.pending]);
        }
      });
    } catch (error) {
      if (error instanceof DeadlineError) throw new PluginRuntimeSourceChurnError();
      throw error;
    }
  }

  /** Compares the sources with what is on disk. Call it before a turn reuses what was read earlier. */
  async synchronizePluginRuntimeSourceCatalogForTurn(): Promise<void> {
    if (!this.#canRefresh) return;
    const hasNoChecks = (): boolean => this.#skillChecks.pending.length === 0;
    if (!hasNoChecks()) await this.waitForPluginRuntimeSourceSettled();
    const isApplied = await this.queueSourceCatalogRefresh(hasNoChecks);
    if (isApplied || hasNoChecks()) return;
    await this.waitForPluginRuntimeSourceSettled();
    if (this.#canRefresh) await this.queueSourceCatalogRefresh(hasNoChecks);
  }

  canReusePluginRuntimeRevisionCache(): boolean {
    return this.#canRefresh && (this.#refreshes.catalog?.cacheReusable ?? true);
  }

  /** Reads all sources. Returns false if the result was dropped, because `isWanted` or the watchers have changed. */
  queueSourceCatalogRefresh(isWanted: () => boolean): Promise<boolean> {
    const epoch = this.#epoch;
    return this.#refreshes.queue(
      () => ({ root: this.#root, directories: this.#directories }),
      () => epoch === this.#epoch && isWanted(),
    );
  }

  /**
   * Runs an operation that writes into a source directory. On Windows an open watcher can make such writes fail, so
   * it is closed meanwhile.
   */
  async withPluginRuntimeSourceWrite<Result>(
    _path: string,
    operation: () => Promise<Result>,
  ): Promise<Result> {
    if (this.#platform !== 'win32') return operation();
    return this.#managedWrites.run(operation, {
      begin: () => {
        try {
          this.#beginManagedWrite();
        } catch (error) {
          this.markSourceWatchersDegraded(error);
          throw error;
        }
      },
      whenIdle: () => Promise.allSettled([this.#refreshes.running, ...this.#activeWork]),
      end: () => {
        this.markSourceChanged('managed-write-finish');
        if (this.#state === 'starting') this.startContentWatcher(this.#epoch);
      },
    });
  }

  markSourceChanged(...change: Parameters<SourceChanges['markSourceChanged']>): void {
    this.#changes.markSourceChanged(...change);
  }

  ensureSourceWatchersStarted(): void {
    if (this.#isFinal || this.#state === 'ready' || !this.#root) return;
    if (this.#platform === 'openharmony') {
      this.markSourceWatchersDegraded(
        new Error('Recursive source watching is unavailable on HarmonyOS'),
      );
      return;
    }
    if (this.#state === 'idle') {
      this.#epoch += 1;
      this.#state = 'starting';
      this.#ready = new ReadySignal();
    }
    this.startContentWatcher(this.#epoch);
  }

  startContentWatcher(epoch: number): void {
    const root = this.#root;
    const canStart = epoch === this.#epoch && this.#state === 'starting' && !this.#watcher.isOpen;
    if (!canStart || !root || this.#managedWrites.current) return;
    try {
      this.#watcher.open(root, this.#directories);
    } catch (error) {
      this.markSourceWatchersDegraded(error);
      return;
    }
    this.#track(this.#probeHealth(root, epoch));
  }

  /** Forgets what is known of the sources, until the watchers are ready again. */
  beginStartingCycle(): void {
    this.#skillChecks.cancel();
    this.#state = 'starting';
    this.#rootIdentity.cancel();
    this.#ready.resolve(false);
    this.#ready = new ReadySignal();
    this.#refreshes.catalog = undefined;
    this.#watcher.cancelProbe();
  }

  checkSkillSourceEvent(
    ...event: Parameters<SkillChecks['checkSkillSourceEvent']>
  ): Promise<boolean> {
    return this.#skillChecks.checkSkillSourceEvent(...event);
  }

  /** Checks, some time after a change, that the watched folder has not been replaced by another one. */
  scheduleRootIdentityCheck(epoch: number): void {
    this.#rootIdentity.schedule(() => epoch === this.#epoch && this.#state === 'ready');
  }

  /** Stops watching for good. Turns then read all sources every time. */
  markSourceWatchersDegraded(error: unknown): void {
    if (this.#isFinal) return;
    this.#stop('degraded');
    this.markSourceChanged('watcher-degraded');
    this.#deps.log.warn('Plugin Runtime source watcher failed; revision cache disabled', {
      errorName: error instanceof Error ? errorName(error) : 'UnknownError',
      errorCode: errorCode(error),
      errorMessage: errorMessage(error),
    });
  }

  async disposePluginRuntimeSourceWatchers(): Promise<void> {
    if (this.#state !== 'disposed') {
      this.#stop('disposed');
      this.#changes.resolveSourceSettled();
    }
    await Promise.allSettled([
      this.#managedWrites.current,
      this.#refreshes.running,
      ...this.#activeWork,
    ]);
  }

  get #platform(): string {
    return this.#deps.platform ?? process.platform;
  }

  get #canRefresh(): boolean {
    const isWatching = this.#state === 'starting' || this.#state === 'ready';
    return isWatching && !this.#managedWrites.current;
  }

  get #isFinal(): boolean {
    return this.#state === 'degraded' || this.#state === 'disposed';
  }

  #replaceDirectories(next: readonly SourceDirectory[]): void {
    const root = deriveWatchRoot(next);
    const wasActive = this.#state !== 'idle';
    this.#epoch += 1;
    this.beginStartingCycle();
    this.#watcher.close();
    this.#directories = next;
    this.#root = root;
    this.#rootIdentity.forget();
    if (wasActive) this.markSourceChanged('source-paths-changed');
    if (root) return;
    this.#state = 'idle';
    this.#ready.resolve(false);
  }

  #beginManagedWrite(): void {
    const wasActive = !this.#isFinal && this.#state !== 'idle';
    this.markSourceChanged('managed-write-start');
    if (!wasActive) return;
    this.#epoch += 1;
    this.beginStartingCycle();
    this.#watcher.close();
  }

  #onEvent(relativePath: string | undefined): void {
    if (!this.#root || relativePath === undefined) {
      this.markSourceChanged('watch-event');
      return;
    }
    const file = path.join(this.#root, relativePath);
    const source = this.#directories.find(({ path: directory }) => isPathInside(directory, file));
    if (!source) return;
    this.scheduleRootIdentityCheck(this.#epoch);
    const [folder, ...inside] = path.relative(source.path, file).split(path.sep);
    if (source.kind === 'plugin') {
      this.markSourceChanged('watch-event', relativePath, 'plugin');
      return;
    }
    const descriptorPath = skillDocumentPath(path.join(source.path, folder ?? ''));
    if (file === descriptorPath) this.#track(this.#skillChecks.start(file, relativePath));
    else if (inside.length === 0) this.markSourceChanged('watch-event', relativePath, 'skill');
  }

  async #probeHealth(root: string, epoch: number): Promise<void> {
    try {
      const isHealthy = await this.#watcher.probe(root);
      const isCurrent = (): boolean => epoch === this.#epoch && this.#state === 'starting';
      await this.#rootIdentity.record(root, isCurrent);
      if (!isHealthy || !isCurrent()) return;
      this.#state = 'ready';
      this.#ready.resolve(true);
    } catch (error) {
      if (epoch === this.#epoch) this.markSourceWatchersDegraded(error);
    }
  }

  async #waitUntilReady(getTimeLeft: () => number): Promise<boolean> {
    this.ensureSourceWatchersStarted();
    if (this.#state !== 'starting') return this.#state === 'ready';
    const timeLeft = getTimeLeft();
    return timeLeft > 0 && this.#ready.wait(timeLeft);
  }

  #stop(state: 'degraded' | 'disposed'): void {
    this.#epoch += 1;
    this.#state = state;
    this.#skillChecks.cancel();
    this.#refreshes.catalog = undefined;
    this.#ready.resolve(false);
    this.#watcher.cancelProbe();
    this.#rootIdentity.cancel();
    try {
      this.#watcher.close();
    } catch {
      // A watcher that cannot be closed reports nothing either: its epoch is over.
    }
  }

  #track(work: Promise<unknown>): void {
    const tracked = work.finally(() => this.#activeWork.delete(tracked));
    this.#activeWork.add(tracked);
  }
}
