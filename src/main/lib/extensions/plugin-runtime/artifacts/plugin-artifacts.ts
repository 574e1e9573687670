import { mkdir } from 'node:fs/promises';
import path from 'node:path';
import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import { readPackageName } from '../../plugins/package/manifest.ts';
import type { PluginRuntimeSnapshot, RuntimePlugin } from '../snapshot.ts';
import { copyPluginRuntimeTree, digestPluginTree } from '../staging/runtime-tree.ts';
import {
  PluginRuntimeArtifactSourceChangedError,
  pluginStagingPolicyDigest,
  resolvePluginStagingPolicy,
  sanitizeStagedPluginManifest,
} from '../staging/staging-policy.ts';
import { ArtifactBuilds, publishArtifact, temporaryArtifactPrefix } from './artifact-builds.ts';
import {
  artifactDirectory,
  type ArtifactMarker,
  artifactMarkerName,
  artifactRootName,
  listObjectDirectoryEntries,
  readArtifactMarker,
  readLegacyManifestPackageNames,
  sealArtifactTree,
  writePrivateFile,
} from './artifact-files.ts';
import { type ArtifactLease, ArtifactLeases, removeArtifactTree } from './artifact-leases.ts';
import { createTemporaryDirectory } from './temporary-directory.ts';

const schemaVersion = 1;
/** Raise it when the same source and policy would give another copy. */
const policyVersion = 1;

export interface PluginArtifact {
  artifactId: string;
  /** The plugin's files in the copy. */
  pluginRoot: string;
  lease: ArtifactLease;
}

/** Keeps a read-only copy of each plugin, without its MCP servers, for engines that load plugins from files. */
export class PluginArtifactStore {
  readonly cacheRoot: string;
  readonly #leases: ArtifactLeases;
  readonly #builds: ArtifactBuilds;
  /** A second build of the same artifact would remove the first one's copy from under its users. */
  readonly #building = new SingleFlight<string, void>();

  constructor(
    cacheRoot: string,
    {
      leases = new ArtifactLeases(),
      builds = new ArtifactBuilds({ remove: removeArtifactTree }),
    }: { leases?: ArtifactLeases; builds?: ArtifactBuilds } = {},
  ) {
    this.cacheRoot = path.resolve(cacheRoot);
    this.#leases = leases;
    this.#builds = builds;
  }

  /** Returns the copy of the plugin as it is now, leased. Throws if the plugin changes while it is copied. */
  async acquire(plugin: RuntimePlugin, snapshot: PluginRuntimeSnapshot): Promise<PluginArtifact> {
    const policy = await resolvePluginStagingPolicy(plugin, { snapshot });
    const sourceTreeDigest = await digestPluginTree(plugin.rootPath);
    const policyDigest = pluginStagingPolicyDigest(policy);
    const identity = { schemaVersion, policyVersion, sourceTreeDigest };
    const artifactId = canonicalJsonDigest({ ...identity, policyDigest });
    const marker: ArtifactMarker = { ...identity, artifactId };
    const directory = artifactDirectory(this.cacheRoot, artifactId);
    return this.#leases.whileBuilding(directory, async () => {
      await this.#building.run(artifactId, async () => {
        if (await readArtifactMarker(directory, marker)) return;
        await this.#builds.withPermit(() =>
          this.#build(plugin.rootPath, directory, marker, (target) =>
            copyPluginRuntimeTree(plugin.rootPath, target, policy),
          ),
        );
      });
      return {
        artifactId,
        pluginRoot: path.join(directory, artifactRootName),
        lease: this.#leases.acquirePluginRuntimeArtifactLease([directory]),
      };
    });
  }

  /** Removes the copies that are neither in use nor in `keptArtifactIds`. */
  async prune(keptArtifactIds: ReadonlySet<string>): Promise<void> {
    await this.#builds.cleanupStaleTemporaryArtifacts(this.cacheRoot);
    for (const { artifactId, targetRoot } of await listObjectDirectoryEntries(this.cacheRoot)) {
      if (!keptArtifactIds.has(artifactId)) await this.#leases.tryRemoveArtifactTarget(targetRoot);
    }
  }

  /** Removes the copies of all other packages, or has them removed when their last session ends. */
  async removeInactive(activePackageNames: readonly string[]): Promise<void> {
    for (const { targetRoot } of await listObjectDirectoryEntries(this.cacheRoot)) {
      const names = await readLegacyManifestPackageNames(targetRoot);
      // A name with spaces is no package name, so it does not say whose copy this is. `prune` removes it.
      const packageNames = names.filter((name) => readPackageName({ name }) !== undefined);
      const isActive = packageNames.some((name) => activePackageNames.includes(name));
      if (packageNames.length === 0 || isActive) continue;
      await this.#leases.tryRemoveArtifactTarget(targetRoot);
    }
  }

  async #build(
    sourceRoot: string,
    directory: string,
    marker: ArtifactMarker,
    copy: (target: string) => Promise<void>,
  ): Promise<void> {
    await mkdir(path.dirname(directory), { recursive: true, mode: 0o700 });
    // What is there is incomplete, because its marker does not match.
    await removeArtifactTree(directory);
    const temporary = await createTemporaryDirectory(
      path.join(this.cacheRoot, temporaryArtifactPrefix),
    );
    try {
      const root = path.join(temporary, artifactRootName);
      await copy(root);
      await sanitizeStagedPluginManifest(root);
      if ((await digestPluginTree(sourceRoot)) !== marker.sourceTreeDigest) {
        throw new PluginRuntimeArtifactSourceChangedError('The plugin has changed while copying');
      }
      await sealArtifactTree(root);
      await writePrivateFile(path.join(temporary, artifactMarkerName), JSON.stringify(marker));
      await publishArtifact(temporary, directory, marker);
    } finally {
      await removeArtifactTree(temporary);
    }
  }
}
