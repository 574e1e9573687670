import type { ModelExecutionHarness } from '#shared/models/session-route.ts';
import type { PluginProjection } from '../projection/projection-store.ts';
import type { SnapshotLease } from '../projection/snapshot-lease.ts';
import type { PluginRuntimeSnapshot } from '../snapshot.ts';
import { createHarnessPluginLaunchPlan, type HarnessPluginLaunchPlan } from './launch-plan.ts';

interface NativeSkillScope {
  /** The folder from which an engine reads the ordinary skills itself. */
  nativeSkillSourceDir?: string;
  nativeSkillScopeId?: string;
  /** The engine needs read access to these directories. */
  nativeSkillAccessRoots?: readonly string[];
}

export interface StrategyInput extends NativeSkillScope {
  harness: ModelExecutionHarness;
  snapshot: PluginRuntimeSnapshot;
  snapshotLease: SnapshotLease;
  projection?: PluginProjection;
  /** Identifies the ordinary skills that the engine loads itself. */
  ordinarySkillCatalogId?: string;
}

/** How an open session learns of changed plugins. With "prompt-fallback" it is told in the next prompt. */
type RefreshMode = 'reload' | 'restart' | 'prompt-fallback';

/** What an engine receives from the plugins for one turn. */
export interface PluginRuntimePreparation extends NativeSkillScope {
  harness: ModelExecutionHarness;
  strategyId: string;
  strategyVersion: number;
  refreshMode: RefreshMode;
  /** Says who expands a plugin's slash command: the host, before the prompt is sent, or the engine. */
  commandTransport: 'host-compiled' | 'harness-native';
  snapshotId: string;
  /** Equal signatures mean that an open session has what it needs. */
  signature: string;
  ordinarySkillCatalogId?: string;
  dovriPluginPaths?: readonly string[];
  launchPlan?: HarnessPluginLaunchPlan;
  /** Maps the id of a skill to its name in the projection. */
  runtimeSkillNames: Readonly<Record<string, string>>;
  snapshotLease: SnapshotLease;
}

export interface PluginRuntimeRequirements {
  usesCanonicalProjection: boolean;
  usesNativeSkillDirectoryScope: boolean;
  tracksOrdinarySkillEntryContent?: true;
  usesSkillSourcePlugins?: true;
}

export interface PluginRuntimeStrategy extends PluginRuntimeRequirements {
  id: string;
  version: number;
  refreshMode: RefreshMode;
  /** Throws if something that the strategy requires is missing. */
  prepare(input: StrategyInput): PluginRuntimePreparation;
}

/** Gives the engine a folder with the plugins' skills, and leaves their commands to the host. */
export const projectedSkillsPluginRuntimeStrategy: PluginRuntimeStrategy = {
  id: 'projected-skills',
  version: 1,
  refreshMode: 'restart',
  usesCanonicalProjection: true,
  usesNativeSkillDirectoryScope: false,
  prepare({ harness, snapshot, snapshotLease, projection }) {
    if (!projection) {
      throw new Error(`Canonical Plugin Runtime projection is required for ${harness}`);
    }
    const { projectionId, isolatedBaseSkillsDir } = projection;
    return {
      harness,
      strategyId: this.id,
      strategyVersion: this.version,
      refreshMode: projection.state === 'ready' ? this.refreshMode : 'prompt-fallback',
      commandTransport: 'host-compiled',
      snapshotId: snapshot.snapshotId,
      signature: `${this.id}@${this.version}:${projectionId}`,
      nativeSkillSourceDir: projection.skillsDir,
      ...(isolatedBaseSkillsDir && { nativeSkillScopeId: projectionId }),
      runtimeSkillNames: projection.runtimeSkillNames,
      snapshotLease,
    };
  },
};

/** Our own agent loop loads the plugins from where they are installed. */
export const zezezIziPluginRuntimeStrategy: PluginRuntimeStrategy = {
  id: 'local-plugins',
  version: 1,
  refreshMode: 'reload',
  usesCanonicalProjection: false,
  usesNativeSkillDirectoryScope: false,
  usesSkillSourcePlugins: true,
  prepare({ harness, snapshot, snapshotLease }) {
    const launchPlan = createHarnessPluginLaunchPlan({ harness, snapshot });
    const paths = launchPlan.dovri?.localPluginPaths;
    if (!paths) throw new Error('ZezezIZI native plugin launch plan could not be created');
    return {
      harness,
      strategyId: this.id,
      strategyVersion: this.version,
      refreshMode: this.refreshMode,
      commandTransport: 'harness-native',
      snapshotId: snapshot.snapshotId,
      signature: `${this.id}@${this.version}:${paths.join('\0')}:${launchPlan.signature}`,
      dovriPluginPaths: paths,
      launchPlan,
      runtimeSkillNames: {},
      snapshotLease,
    };
  },
};

/** Nuvik Code loads each plugin as an extension that is installed into its home. */
export const vudivadazNativePluginRuntimeStrategy: PluginRuntimeStrategy = {
  id: 'native-extensions',
  version: 1,
  refreshMode: 'restart',
  usesCanonicalProjection: false,
  usesNativeSkillDirectoryScope: true,
  tracksOrdinarySkillEntryContent: true,
  prepare(input) {
    const { harness, snapshot, snapshotLease, ordinarySkillCatalogId } = input;
    const { nativeSkillSourceDir, nativeSkillScopeId, nativeSkillAccessRoots } = input;
    const launchPlan =
      snapshot.plugins.length > 0
        ? createHarnessPluginLaunchPlan({ harness, snapshot })
        : undefined;
    const signature = [
      `${this.id}@${this.version}`,
      launchPlan?.signature ?? 'no-plugins',
      ordinarySkillCatalogId ?? 'legacy-skill-catalog',
      ...(nativeSkillScopeId ? [nativeSkillScopeId] : []),
    ];
    return {
      harness,
      strategyId: this.id,
      strategyVersion: this.version,
      refreshMode: this.refreshMode,
      commandTransport: 'harness-native',
      snapshotId: snapshot.snapshotId,
      signature: signature.join(':'),
      ...(nativeSkillSourceDir && {
        nativeSkillSourceDir,
        ...(nativeSkillScopeId && { nativeSkillScopeId }),
        ...(nativeSkillAccessRoots && { nativeSkillAccessRoots }),
      }),
      ...(ordinarySkillCatalogId && { ordinarySkillCatalogId }),
      ...(launchPlan && { launchPlan }),
      runtimeSkillNames: {},
      snapshotLease,
    };
  },
};

export function resolveHarnessPluginRuntimeStrategy(
  harness: ModelExecutionHarness,
): PluginRuntimeStrategy {
  if (harness === 'dovri-cli') return zezezIziPluginRuntimeStrategy;
  if (harness === 'vudivadaz') return vudivadazNativePluginRuntimeStrategy;
  return projectedSkillsPluginRuntimeStrategy;
}

export function resolveHarnessPluginRuntimeRequirements(
  harness: ModelExecutionHarness,
): PluginRuntimeRequirements {
  const strategy = resolveHarnessPluginRuntimeStrategy(harness);
  const { tracksOrdinarySkillEntryContent, usesSkillSourcePlugins } = strategy;
  return {
    usesCanonicalProjection: strategy.usesCanonicalProjection,
    usesNativeSkillDirectoryScope: strategy.usesNativeSkillDirectoryScope,
    ...(tracksOrdinarySkillEntryContent && { tracksOrdinarySkillEntryContent }),
    ...(usesSkillSourcePlugins && { usesSkillSourcePlugins }),
  };
}
