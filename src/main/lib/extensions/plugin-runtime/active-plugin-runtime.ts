import path from 'node:path';
import { captureLocalIdentityScope, getChatIdentityScope } from '#main/auth/identity/scope.ts';
import {
  getManagedSkillsDir,
  getPersonalSkillsDir,
  pathManager,
} from '#main/lib/data/paths/path-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { type AsyncDispose, type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { loadingGate } from '../organization/loading-gate.ts';
import { getIdentityExtensionStore } from '../identity-extensions/identity-extension-store.ts';
import { getPluginDirectories } from '../plugins/plugin-roots.ts';
import { getPluginService } from '../plugins/plugin-service.ts';
import { getSkillService } from '../skill-management/skill-service.ts';
import { subscribePluginCatalogChanged } from '../plugins/catalog-events.ts';
import { followCatalogForArtifacts } from './conversions/opencode-catalog-subscriber.ts';
import { resolveDefaultActivePluginIdentifiers } from './default-plugins.ts';
import { type NativeSkills, prepareNativeSkills } from './native-skills.ts';
import { PluginRuntime } from './plugin-runtime.ts';
import { SkillPluginSources } from './skill-plugin-sources.ts';
import { getPluginRuntimeSourceWatchers } from './source-watchers/active-watchers.ts';
import { createSources, type PluginRuntimeSource } from './sources.ts';

/** Connectors and workbench components add the plugins here that they make for their skills. */
export const skillPluginSources = new SkillPluginSources();

let runtime: PluginRuntime | undefined;

export function getPluginRuntime(): PluginRuntime {
  runtime ??= new PluginRuntime({
    listSources,
    resolveActivePlugins: resolveDefaultActivePluginIdentifiers,
    loadOrdinarySkills: () => getSkillService().loadPlugins(),
    prepareNativeSkills: prepareOrdinarySkills,
    // The organisation's packages are hidden at the end of their lease.
    visibilityKey: () => loadingGate.extensionVisibilityKey(),
    sourceDirectories: listSourceDirectories,
    cacheDirectory: () => getIdentityDirectory('plugin-runtime'),
    watchers: getPluginRuntimeSourceWatchers(),
    log: createCategoryLogger('PluginRuntime'),
  });
  return runtime;
}

/** Follows everything that changes what agents are offered, until disposed. */
export function startPluginRuntime(): AsyncDispose {
  const active = getPluginRuntime();
  const invalidate = (): void => active.invalidate();
  const disposals: Dispose[] = [
    subscribePluginCatalogChanged(invalidate),
    getSkillService().onChanged(invalidate),
    getIdentityExtensionStore().onChanged(invalidate),
    // Each application mode has its own set of skills.
    AppProfile.onRuntimeChange(invalidate),
    skillPluginSources.onChanged(invalidate),
    registerOpenCodePluginArtifactCatalogSubscriber(),
  ];
  return async () => {
    disposeAll(disposals);
    await active.dispose();
  };
}

let unsubscribeArtifacts: Dispose | undefined;

/** Removes copies of plugins once they are out of date. Calling it again changes nothing. */
export function registerOpenCodePluginArtifactCatalogSubscriber(): Dispose {
  const active = getPluginRuntime();
  unsubscribeArtifacts ??= followCatalogForArtifacts({
    subscribe: subscribePluginCatalogChanged,
    resolveCacheRoot: () => active.artifactCacheRoot,
    invalidatePruneState: (cacheRoot) => active.invalidatePruneState(cacheRoot),
    onCatalogChange: (cacheRoot) => active.removeUnusedCopies(cacheRoot),
    log: createCategoryLogger('PluginRuntime'),
  });
  return () => {
    unsubscribeArtifacts?.();
    unsubscribeArtifacts = undefined;
  };
}

async function listSources(): Promise<PluginRuntimeSource[]> {
  const installed = await getPluginService().scanInstalledPluginsForRuntimeCompatibility();
  return createSources({
    installedPluginSources: installed
      .filter(({ disabled }) => !disabled)
      .map(({ path: rootPath, source }) => ({ rootPath, source })),
    ...(await skillPluginSources.list()),
  });
}

async function prepareOrdinarySkills(assertCurrent: () => void): Promise<NativeSkills> {
  return prepareNativeSkills({
    skills: await getSkillService().listLoadable(),
    baseSkillsDir: getPersonalSkillsDir(),
    scopesDirectory: path.join(getIdentityDirectory('plugin-runtime'), 'native-skills'),
    assertCurrent,
    log: createCategoryLogger('PluginRuntime'),
  });
}

function listSourceDirectories(): string[] {
  const { custom, market } = getPluginDirectories().personalRoots();
  const extensions = getIdentityDirectory('extensions');
  return [
    getManagedSkillsDir(),
    getPersonalSkillsDir(),
    custom,
    market,
    path.join(extensions, 'skills'),
    path.join(extensions, 'plugins'),
  ];
}

function getIdentityDirectory(name: string): string {
  const { identityKey } = captureLocalIdentityScope(getChatIdentityScope());
  return pathManager.getSdkResourceDir(name, identityKey);
}
