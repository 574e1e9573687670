import path from 'node:path';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { mapWithConcurrency } from '#shared/async/map-with-concurrency.ts';
import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import {
  type ArtifactLease,
  combinePluginRuntimeArtifactLeases,
} from '../artifacts/artifact-leases.ts';
import type { PluginArtifact, PluginArtifactStore } from '../artifacts/plugin-artifacts.ts';
import type { PluginRuntimeSnapshot } from '../snapshot.ts';
import {
  classifyPluginStageIsolation,
  rebaseStagedContributionPath,
} from '../staging/staging-policy.ts';
import type { PluginProjection, PluginProjectionStore } from './projection-store.ts';

/** The copies from which an engine without plugins of its own gets its skills. */
export interface ProjectedPlugins {
  projection: PluginProjection;
  /** Maps the id of each plugin to the folder of its copy. */
  pluginRoots: ReadonlyMap<string, string>;
  artifactIds: ReadonlySet<string>;
  artifactLease: ArtifactLease;
  /** The number of plugins that could not be copied. They are left out. */
  errorCount: number;
}

interface Deps {
  artifacts: PluginArtifactStore;
  projections: PluginProjectionStore;
  log: CategoryLogger;
}

const concurrentPlugins = 4;

/** Copies the plugins of the snapshot and projects their skills. */
export async function projectPlugins(
  snapshot: PluginRuntimeSnapshot,
  { artifacts, projections, log }: Deps,
): Promise<ProjectedPlugins> {
  const copied = new Map<string, PluginArtifact>();
  let errorCount = 0;
  await mapWithConcurrency(snapshot.plugins, concurrentPlugins, async (plugin) => {
    try {
      copied.set(plugin.pluginId, await artifacts.acquire(plugin, snapshot));
    } catch (error) {
      errorCount += 1;
      const reason = classifyPluginStageIsolation(error, [artifacts.cacheRoot]);
      const { folderName } = plugin;
      log.warn('Failed to copy a plugin', { folderName, reason, error: errorMessage(error) });
    }
  });
  const skills = snapshot.skills.flatMap(({ skillId, pluginId, runtimeName, entryPath }) => {
    const plugin = snapshot.plugins.find((known) => known.pluginId === pluginId);
    const stageRoot = copied.get(pluginId)?.pluginRoot;
    if (!plugin || !stageRoot) return [];
    // The plugin's own folder can be a skill.
    const isWholePlugin = path.relative(plugin.rootPath, entryPath) === '';
    const directory = isWholePlugin
      ? stageRoot
      : rebaseStagedContributionPath({ plugin, sourcePath: entryPath, stageRoot });
    return [{ skillId, runtimeName, directory }];
  });
  const projectionId = canonicalJsonDigest(skills);
  const { snapshotId } = snapshot;
  const projection = await projections
    .ensure({ projectionId, snapshotId, skills })
    .catch((error: unknown): PluginProjection => {
      log.warn('Failed to project the skills of plugins', { error: errorMessage(error) });
      errorCount += 1;
      return {
        state: 'failed',
        projectionId,
        rootDir: artifacts.cacheRoot,
        skillsDir: artifacts.cacheRoot,
        runtimeSkillNames: {},
      };
    });
  const leases = Array.from(copied.values(), ({ lease }) => lease);
  return {
    projection,
    pluginRoots: new Map(Array.from(copied, ([id, { pluginRoot }]) => [id, pluginRoot])),
    artifactIds: new Set(Array.from(copied.values(), ({ artifactId }) => artifactId)),
    artifactLease: combinePluginRuntimeArtifactLeases(leases),
    errorCount,
  };
}
