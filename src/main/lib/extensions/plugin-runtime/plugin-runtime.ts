import path from 'node:path';
import { assertLocalIdentityScope, requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import type { PluginContribution, PluginSet } from '#platform/agent-sdk/options.ts';
import { errorMessage } from '#shared/errors.ts';
import type { PluginCommandBinding } from '#shared/messages/plugin-references.ts';
import type { ModelExecutionHarness } from '#shared/models/session-route.ts';
import {
  type ConfigurationDeps,
  type RuntimeConfiguration,
  RuntimeConfigurations,
} from './configurations.ts';
import { locatePlugin, toPluginContributions } from './contributions.ts';
import { expandPluginRoot } from './conversions/placeholders.ts';
import type { ActivePluginIdentifiers } from './default-plugins.ts';
import type { NativeSkills } from './native-skills.ts';
import { compilePluginCommand } from './plugin-commands.ts';
import { artifactCacheRoot, PluginCopies } from './projection/plugin-copies.ts';
import type { ProjectedPlugins } from './projection/prepared-plugins.ts';
import { acquirePluginRuntimeSnapshotLease } from './projection/snapshot-lease.ts';
import { renderPluginRuntimeSkillBindings } from './skill-bindings.ts';
import type { PluginRuntimeSnapshot } from './snapshot.ts';
import {
  type PluginRuntimePreparation,
  resolveHarnessPluginRuntimeRequirements,
  resolveHarnessPluginRuntimeStrategy,
} from './strategies/strategies.ts';

interface Deps extends ConfigurationDeps {
  /** Returns undefined if the plugins cannot be listed. */
  resolveActivePlugins: () => Promise<Pick<ActivePluginIdentifiers, 'packageNames'> | undefined>;
  /** Prepares the skills that belong to no plugin for an engine that reads skills itself. */
  prepareNativeSkills?: (assertCurrent: () => void) => Promise<NativeSkills>;
}

/** What a session receives from skills and plugins until `preparation.snapshotLease` is released. */
export interface PreparedPlugins {
  preparation: PluginRuntimePreparation;
  contributions: PluginSet;
  /** Equal signatures mean equal contributions. */
  signature: string;
  /** Changes with any file of a plugin, even one that contributes nothing by itself, such as a script. */
  filesRevision: string | null;
  /** True if the next preparation can reuse this one as long as no source changes. */
  isCached: boolean;
  /** Returns the prompt that a typed command stands for, or undefined if it is none of the plugins'. */
  compileCommand: (text: string, binding?: PluginCommandBinding) => string | undefined;
  /** Returns a text that tells the model how to load these skills of plugins. Throws if one is not there. */
  describeSkills: (skillIds: readonly string[]) => string;
}

/** Prepares, for each turn, what its engine receives from the installed skills and plugins. */
export class PluginRuntime {
  readonly #deps: Deps;
  readonly #configurations: RuntimeConfigurations;
  readonly #copies: PluginCopies;

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#configurations = new RuntimeConfigurations(deps);
    this.#copies = new PluginCopies(deps);
  }

  /** Makes the next turn read all sources again. Call it when something else than their files has changed. */
  invalidate(): void {
    this.#configurations.invalidate();
  }

  /** The caller releases the preparation's snapshot lease at the end of the turn. */
  async prepare(harness: ModelExecutionHarness): Promise<PreparedPlugins> {
    const scope = requireChatIdentityScope();
    const assertCurrent = (): void => assertLocalIdentityScope(scope);
    const { configuration, done } = await this.#configurations.acquire();
    try {
      const { snapshot, ordinarySkills, revision } = configuration;
      const requirements = resolveHarnessPluginRuntimeRequirements(harness);
      const projected = requirements.usesCanonicalProjection
        ? await this.#project(configuration)
        : undefined;
      const nativeSkills = requirements.usesNativeSkillDirectoryScope
        ? await this.#prepareNativeSkills(configuration, assertCurrent)
        : {};
      assertCurrent();
      const { snapshotId } = snapshot;
      const preparation = resolveHarnessPluginRuntimeStrategy(harness).prepare({
        ...nativeSkills,
        harness,
        snapshot,
        projection: projected?.projection,
        snapshotLease: acquirePluginRuntimeSnapshotLease({
          projection: projected?.projection,
          scopeId: snapshotId,
          snapshotId,
          artifactLease: projected?.artifactLease,
        }),
      });
      const contributions = toPluginContributions(snapshot, projected);
      return {
        preparation,
        contributions: mergePluginSets(ordinarySkills, contributions),
        signature: `${preparation.signature}:${configuration.signature}`,
        filesRevision: revision ? sha256Hex(revision.plugin) : null,
        isCached: revision !== undefined,
        compileCommand: (text, binding) => compileCommand(text, snapshot, projected, binding),
        describeSkills: (skillIds) => describeSkills(skillIds, snapshot, contributions),
      };
    } catch (error) {
      // What could not be prepared must be tried again in the next turn.
      this.invalidate();
      throw error;
    } finally {
      done();
    }
  }

  /** Watches the sources, so that a turn can reuse what was read before. Returns false if they cannot be watched. */
  async watchSources(): Promise<boolean> {
    const { watchers, sourceDirectories } = this.#deps;
    await watchers.watchPluginRuntimeSources(sourceDirectories());
    return watchers.waitForPluginRuntimeSourceWatcherReady();
  }

  /** Returns the folders that an agent needs to read after it has loaded the plugins' skill of that name. */
  async listSkillDirectories(name: string): Promise<string[]> {
    const { snapshot, projected } = this.#configurations.current ?? {};
    const skill = snapshot?.skills.find(({ publicName, runtimeName }) =>
      [publicName, runtimeName].includes(name),
    );
    const plugin = snapshot?.plugins.find(({ pluginId }) => pluginId === skill?.pluginId);
    if (!skill || !plugin) return [];
    const { pluginRoots, projection } = (await projected) ?? {};
    const copy = pluginRoots?.get(plugin.pluginId);
    const folder = projection?.runtimeSkillNames[skill.skillId];
    return [
      plugin.rootPath,
      ...(copy ? [copy] : []),
      ...(projection && folder ? [path.join(projection.skillsDir, folder)] : []),
    ];
  }

  /** Returns the directory with the copies of the identity's plugins. */
  get artifactCacheRoot(): string {
    return artifactCacheRoot(this.#deps.cacheDirectory());
  }

  /** Makes the next copy of a plugin look for old ones to remove. */
  invalidatePruneState(cacheRoot: string): void {
    this.#copies.invalidatePruneState(cacheRoot);
  }

  /** Removes the copies of plugins that are gone or switched off, once no session uses them. */
  async removeUnusedCopies(cacheRoot: string): Promise<void> {
    const active = await this.#deps.resolveActivePlugins();
    if (active) await this.#copies.removeInactive(cacheRoot, active.packageNames);
  }

  async dispose(): Promise<void> {
    this.#configurations.dispose();
    await this.#deps.watchers.disposePluginRuntimeSourceWatchers();
  }

  #project(configuration: RuntimeConfiguration): Promise<ProjectedPlugins> {
    const { snapshot, cacheDirectory } = configuration;
    return (configuration.projected ??= this.#copies.project(snapshot, cacheDirectory));
  }

  /** The host's own tool loads the skills if this fails, so the turn goes on. */
  #prepareNativeSkills(
    configuration: RuntimeConfiguration,
    assertCurrent: () => void,
  ): Promise<NativeSkills> {
    const { prepareNativeSkills, log } = this.#deps;
    configuration.nativeSkills ??= (async () => {
      try {
        return (await prepareNativeSkills?.(assertCurrent)) ?? {};
      } catch (error) {
        assertCurrent();
        log.warn('Failed to prepare the installed skills', { error: errorMessage(error) });
        return {};
      }
    })();
    return configuration.nativeSkills;
  }
}

function compileCommand(
  text: string,
  snapshot: PluginRuntimeSnapshot,
  projected: ProjectedPlugins | undefined,
  binding: PluginCommandBinding | undefined,
): string | undefined {
  const commands = snapshot.plugins.flatMap((plugin) => plugin.commands);
  const compiled = compilePluginCommand(text, { commands }, binding);
  const plugin = snapshot.plugins.find(({ pluginId }) => pluginId === compiled?.command.pluginId);
  return compiled && plugin && expandPluginRoot(compiled.prompt, locatePlugin(plugin, projected));
}

function describeSkills(
  skillIds: readonly string[],
  { skills }: PluginRuntimeSnapshot,
  { plugins }: PluginSet,
): string {
  const offered = plugins.flatMap((plugin) => plugin.skills ?? []);
  const bindings = skillIds.map((id) => {
    const skill = skills.find(({ skillId }) => skillId === id);
    // Skills of different plugins can have the same runtime name.
    return { id, runtimeName: skill?.publicName ?? id };
  });
  return renderPluginRuntimeSkillBindings(
    bindings,
    (runtimeName) =>
      offered.find(({ name, aliases }) => name === runtimeName || aliases?.includes(runtimeName))
        ?.name,
  );
}

function mergePluginSets(...sets: readonly PluginSet[]): PluginSet {
  return {
    plugins: sets.flatMap(({ plugins }): PluginContribution[] => plugins),
    errorCount: sets.reduce((sum, { errorCount }) => sum + errorCount, 0),
  };
}
