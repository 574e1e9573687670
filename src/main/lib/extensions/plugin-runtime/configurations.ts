import { isDeepStrictEqual } from 'node:util';
import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import type { PluginSet } from '#platform/agent-sdk/options.ts';
import { CountedLease } from '#shared/async/counted-lease.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { NativeSkills } from './native-skills.ts';
import type { ProjectedPlugins } from './projection/prepared-plugins.ts';
import { readPluginSnapshot } from './read-snapshot.ts';
import type { PluginRuntimeSnapshot } from './snapshot.ts';
import type { PluginRuntimeSourceWatchers } from './source-watchers/source-watchers.ts';
import type { PluginRuntimeSource } from './sources.ts';

export interface ConfigurationDeps {
  /** Lists the plugins that are switched on. */
  listSources: () => Promise<PluginRuntimeSource[]>;
  /** Returns the skills that belong to no plugin. */
  loadOrdinarySkills: () => Promise<PluginSet>;
  /** Returns a text that changes when packages are hidden or shown without a change of their files. */
  visibilityKey?: () => string;
  /** Returns the directories in which the identity's skills and plugins are installed. */
  sourceDirectories: () => string[];
  /** Returns the identity's directory for copies of plugins. */
  cacheDirectory: () => string;
  watchers: PluginRuntimeSourceWatchers;
  log: CategoryLogger;
}

/** The sources as they were read at one time. */
export interface RuntimeConfiguration {
  cacheDirectory: string;
  generation: number;
  revision: PluginRuntimeSourceWatchers['revision'];
  ordinarySkills: PluginSet;
  snapshot: PluginRuntimeSnapshot;
  signature: string;
  /** What some engines need in addition. It is prepared for the first turn that asks for it. */
  projected?: Promise<ProjectedPlugins>;
  nativeSkills?: Promise<NativeSkills>;
  /** Held while the configuration is current, and by the preparations that read it. */
  users: CountedLease;
  release: Dispose;
}

/** Reads the skills and plugins of the identity, and reuses what it has read until something changes. */
export class RuntimeConfigurations {
  readonly #deps: ConfigurationDeps;
  readonly #reading = new KeyedMutex();
  #current: RuntimeConfiguration | undefined;
  #generation = 0;
  #visibilityKey = '';

  constructor(deps: ConfigurationDeps) {
    this.#deps = deps;
  }

  get current(): RuntimeConfiguration | undefined {
    return this.#current;
  }

  /** Makes the next turn read everything again. */
  invalidate(): void {
    this.#generation += 1;
  }

  /** The copies that belong to the configuration stay until `done` is called. */
  acquire(): Promise<{ configuration: RuntimeConfiguration; done: Dispose }> {
    return this.#reading.run('configuration', async () => {
      const configuration = await this.#read();
      return { configuration, done: configuration.users.acquire() };
    });
  }

  dispose(): void {
    this.#current?.release();
    this.#current = undefined;
  }

  async #read(): Promise<RuntimeConfiguration> {
    const { watchers, sourceDirectories, cacheDirectory, visibilityKey, log } = this.#deps;
    const visibility = visibilityKey?.() ?? '';
    if (visibility !== this.#visibilityKey) this.invalidate();
    this.#visibilityKey = visibility;
    await watchers.watchPluginRuntimeSources(sourceDirectories());
    try {
      await watchers.synchronizePluginRuntimeSourceCatalogForTurn();
    } catch (error) {
      log.warn('Failed to check the sources of skills and plugins', { error: errorMessage(error) });
      return this.#replace(undefined);
    }
    const { revision } = watchers;
    const known = this.#current;
    const isCurrent =
      revision !== undefined &&
      known?.generation === this.#generation &&
      known.cacheDirectory === cacheDirectory() &&
      isDeepStrictEqual(known.revision, revision);
    return isCurrent ? known : this.#replace(revision);
  }

  async #replace(revision: RuntimeConfiguration['revision']): Promise<RuntimeConfiguration> {
    const { cacheDirectory, log } = this.#deps;
    const generation = this.#generation;
    const [ordinarySkills, snapshot] = await Promise.all([
      this.#loadOrdinarySkills(),
      this.#readSnapshot(),
    ]);
    const configuration: RuntimeConfiguration = {
      cacheDirectory: cacheDirectory(),
      generation,
      revision,
      ordinarySkills,
      snapshot,
      signature: canonicalJsonDigest([ordinarySkills, snapshot.snapshotId]),
      users: new CountedLease((isHeld) => {
        if (!isHeld) void releaseProjected(configuration, log);
      }),
      release: () => {},
    };
    configuration.release = configuration.users.acquire();
    const previous = this.#current;
    this.#current = configuration;
    previous?.release();
    return configuration;
  }

  async #readSnapshot(): Promise<PluginRuntimeSnapshot> {
    const { listSources, log } = this.#deps;
    try {
      return await readPluginSnapshot(await listSources(), log);
    } catch (error) {
      this.invalidate();
      log.warn('Failed to list the installed plugins', { error: errorMessage(error) });
      return { ...(await readPluginSnapshot([], log)), errorCount: 1 };
    }
  }

  async #loadOrdinarySkills(): Promise<PluginSet> {
    try {
      return await this.#deps.loadOrdinarySkills();
    } catch (error) {
      this.invalidate();
      this.#deps.log.warn('Failed to load the installed skills', { error: errorMessage(error) });
      return { plugins: [], errorCount: 1 };
    }
  }
}

async function releaseProjected(
  { projected }: RuntimeConfiguration,
  log: CategoryLogger,
): Promise<void> {
  try {
    await (await projected)?.artifactLease.release();
  } catch (error) {
    log.warn('Failed to release the copies of plugins', { error: errorMessage(error) });
  }
}
