import type { ModelExecutionHarness } from '#shared/models/session-route.ts';
import { getPluginRuntime } from './active-plugin-runtime.ts';
import type { PluginRuntime } from './plugin-runtime.ts';
import { getPluginRuntimeSourceWatchers } from './source-watchers/active-watchers.ts';
import type { PluginRuntimeSourceWatchers } from './source-watchers/source-watchers.ts';

interface Deps {
  runtime: Pick<PluginRuntime, 'watchSources' | 'invalidate' | 'prepare'>;
  watchers: Pick<PluginRuntimeSourceWatchers, 'state' | 'canReusePluginRuntimeRevisionCache'>;
}

interface PrewarmOptions {
  /** Returns false once the result is no longer wanted, for example after a sign-out. */
  isCurrent: () => boolean;
  harness?: ModelExecutionHarness;
}

const defaultHarness = 'dovri-cli';

/** Reads the skills and plugins before a turn needs them. */
export class PluginRuntimePrewarm {
  readonly #deps: Deps;
  readonly #uncachedBuilds = new Set<Promise<void>>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Reads everything again after plugins were installed, changed or removed. Throws if the runtime has ended. */
  async buildTrackedUncachedConfigAfterSourceWrites(
    harness: ModelExecutionHarness = defaultHarness,
  ): Promise<void> {
    if (this.#isDisposed) throw new Error('The plugin runtime has ended');
    this.#deps.runtime.invalidate();
    const build = this.#build(harness).then(() => undefined);
    this.#uncachedBuilds.add(build);
    try {
      await build;
    } finally {
      this.#uncachedBuilds.delete(build);
    }
  }

  /** Returns whether the next turn can reuse what was read. It does nothing while sources are being read anyway. */
  async prewarmMainSessionPluginRuntimeConfig({
    isCurrent,
    harness = defaultHarness,
  }: PrewarmOptions): Promise<boolean> {
    if (!isCurrent() || this.#isDisposed) return false;
    const { runtime, watchers } = this.#deps;
    const isReady = await runtime.watchSources();
    const canStart =
      isReady &&
      !this.#isDisposed &&
      watchers.canReusePluginRuntimeRevisionCache() &&
      isCurrent() &&
      this.#uncachedBuilds.size === 0;
    if (!canStart) return false;
    const isCached = await this.#build(harness);
    return isCached && watchers.canReusePluginRuntimeRevisionCache() && isCurrent();
  }

  get #isDisposed(): boolean {
    return this.#deps.watchers.state === 'disposed';
  }

  async #build(harness: ModelExecutionHarness): Promise<boolean> {
    const { preparation, isCached } = await this.#deps.runtime.prepare(harness);
    await preparation.snapshotLease.release();
    return isCached;
  }
}

let prewarm: PluginRuntimePrewarm | undefined;

export function getPluginRuntimePrewarm(): PluginRuntimePrewarm {
  prewarm ??= new PluginRuntimePrewarm({
    runtime: getPluginRuntime(),
    watchers: getPluginRuntimeSourceWatchers(),
  });
  return prewarm;
}
