import { disposeAll } from '#shared/async/disposable.ts';
import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { onTextLanguageChanged } from '#main/lib/desktop/language.ts';
import { BuiltinToolRegistry } from '#main/lib/host-tools/registry/builtin-tool-registry.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getMcpRuntime } from '#main/lib/mcp/mcp-runtime.ts';
import { registerReviewModel } from '#main/lib/permissions/auto-review/auto-review.ts';
import { permissionModeService } from '#main/lib/permissions/permission-mode-service.ts';
import { serviceRegistry } from '#main/lib/system/lifecycle/service-registry.ts';
import { getProxyController } from '#main/lib/network/proxy/proxy-controller.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { auxiliaryWork } from './auxiliary/auxiliary-work.ts';
import {
  findReviewModel,
  getCredentialCache,
  getMainSessionRuntimes,
  getModelCatalogService,
  getRegionEndpoints,
} from './engines.ts';
import { reviewModel } from './hidden-turns/permission-models.ts';
import type { ModelCatalogService } from './models/model-catalog-service.ts';
import { followOpenCodeRollout } from './opencode/rollout-gates.ts';

/** Keeps the model catalogue, and the connector tools of open agents, up to date until disposed. */
export function startEngines(): () => Promise<void> {
  BuiltinToolRegistry.getInstance().setModelSource(() => getModelCatalogService().listModels());
  const disposals = [
    getMcpRuntime().onToolsChanged(() => {
      // Every connector that stops changes the tools, and reloads for agents that stop too would delay the exit.
      if (serviceRegistry.isShuttingDown) return;
      getMainSessionRuntimes().reloadMainSessionPlugins('tools-changed');
    }),
    getModelCatalogService().schedulePeriodicRefresh(),
    onTextLanguageChanged(() => {
      if (!getAuthManagerV2().isAuthenticated()) return;
      // The server localises the names of the models.
      getModelCatalogService().refreshDevizOvevModelsInBackground({ reason: 'language-changed' });
    }),
    followOpenCodeRollout(createCategoryLogger('Engine')),
    getRegionEndpoints().follow(),
    getProxyController().registerAgentRuntimes({
      // Only child processes keep a proxy; the built-in engine asks the network runtime for each request.
      disposeAgentRuntimesAfterProxyChange: async () =>
        (await import('./acp/resident-pool.ts')).getResidentAcpPool().retire(),
    }),
    registerReviewModel(reviewModel),
    permissionModeService.useReviewModelFinder(async () => {
      const { choice, transient } = await findReviewModel();
      return { available: choice !== undefined, transient };
    }),
    getAuthManagerV2().onLocalIdentityStatusChanged(() => {
      if (!getAuthManagerV2().isAuthenticated()) void getCredentialCache().clear();
    }),
  ];
  return async () => {
    disposeAll(disposals);
    await auxiliaryWork.shutdown();
  };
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
