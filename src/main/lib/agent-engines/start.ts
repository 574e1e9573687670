import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { getSkillService } from '#main/lib/extensions/skills/skill-service.ts';
import { BuiltinToolRegistry } from '#main/lib/host-tools/registry/builtin-tool-registry.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getMcpRuntime } from '#main/lib/mcp/mcp-runtime.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { getMainSessionRuntimes, getModelCatalogService } from './engines.ts';
import type { ModelCatalogService } from './models/model-catalog-service.ts';

/** Keeps the model catalogue, and the tools and skills of open agents, up to date until disposed. */
export function startEngines(): Dispose {
  const reloadPlugins = (): void => getMainSessionRuntimes().reloadMainSessionPlugins();
  BuiltinToolRegistry.getInstance().setModelSource(() => getModelCatalogService().listModels());
  const disposals = [
    getMcpRuntime().onToolsChanged(reloadPlugins),
    getSkillService().onChanged(reloadPlugins),
    // Each application mode has its own set of skills.
    AppProfile.onRuntimeChange(reloadPlugins),
    getModelCatalogService().schedulePeriodicRefresh(),
  ];
  return () => disposals.forEach((dispose) => dispose());
}

interface RefreshDeps {
  isSignedIn: boolean;
  catalog: Pick<ModelCatalogService, 'getDevizOvevModels'>;
  log: CategoryLogger;
}

/** Fetches the model list once after start-up; the catalogue tells the pages. Returns false on failure. */
export async function refreshModelListAfterStartup(
  { isSignedIn, catalog, log }: RefreshDeps = {
    isSignedIn: Boolean(getAuthManagerV2().getCommittedAuthContextSnapshot()?.accountId),
    catalog: getModelCatalogService(),
    log: createCategoryLogger('StartupTasks'),
  },
): Promise<false | void> {
  if (!isSignedIn) {
    log.info('Model list startup refresh skipped: no authenticated user');
    return;
  }
  const list = await catalog.getDevizOvevModels({ forceRefresh: true });
  if (list.fetchStatus !== 'success') {
    const unavailableReason = list.unavailableDetails?.reason;
    log.warn('Model list startup refresh failed', { unavailableReason });
    return false;
  }
  log.info('Model list startup refresh completed', { modelCount: list.models.length });
}
