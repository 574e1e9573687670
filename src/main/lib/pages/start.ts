import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { getOpenApiBaseUrl } from '#main/auth/api/base-urls.ts';
import { followArtifactSpace } from '#main/lib/artifact-space/artifact-space.ts';
import { getChatSessions } from '#main/lib/chat-sessions/chat-sessions.ts';
import { getNuvikWorkClientHeaders } from '#main/lib/config/product-api/api-config.ts';
import { BuiltinToolRegistry } from '#main/lib/host-tools/registry/builtin-tool-registry.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { pendingApprovals } from '#main/lib/permissions/interactions/pending-approvals.ts';
import { toolConfirmationRegistry } from '#main/lib/permissions/interactions/tool-confirmation-registry.ts';
import { enterpriseWebPublishing } from '#main/lib/remote-config/client-config/adapters/web-publishing.ts';
import { getClientConfigService } from '#main/lib/remote-config/client-config/client-config.ts';
import {
  ENTERPRISE_SETTINGS_SOURCE_ID,
  WEB_PUBLISHING_MODULE_KEY,
} from '#main/lib/remote-config/client-config/module-keys.ts';
import { isPagesDirectoryPublishEnabled } from '#main/lib/remote-config/gates/persisted-rollouts.ts';
import { exposeFeatureFlag } from '#main/lib/remote-config/page-flags.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { builtinToolPrefix } from '#shared/mcp/tool-names.ts';
import { pagesFlag } from '#shared/pages/flag.ts';
import { pagesServicePath } from '#shared/pages/records.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { createPages, type Pages } from './create-pages.ts';
import { createPageTools, createPublishConfirmationHandler } from './page-tools.ts';
import { PagesClient } from './pages-client.ts';
import { listPagesAsArtifacts } from './published-pages.ts';
import { pageToolNames } from './page-tool-names.ts';

const log = createCategoryLogger('Pages');

const isCapabilityOpen = (): boolean => AppProfile.pages.isEnabled();

let instance: Pages | undefined;

export function getPages(): Pages {
  return (instance ??= createPages({
    client: new PagesClient({
      accounts: getAuthManagerV2(),
      getBaseUrl: () => new URL(pagesServicePath, getOpenApiBaseUrl()).href,
      getAppModeId: () => AppProfile.appModeId,
      getClientHeaders: (appModeId) =>
        getNuvikWorkClientHeaders({ appModeId, projectEnv: process.env.NUVIKWORK_PROJECT_ENV }),
      fetch: (url, init) => getNetworkRuntime().getFetch()(url, init),
      log,
    }),
    switches: {
      isCapabilityOpen,
      isSessionReportEnabled: () => AppProfile.agent.isDesktopSessionReportEnabled(),
      isDirectoryPublishEnabled: isPagesDirectoryPublishEnabled,
    },
    approvals: pendingApprovals,
    getCurrentTurnId: (subChatId) =>
      getChatSessions().sessions.getRunningTurn(subChatId)?.hostTurnId,
    getModeOfNamespace: (namespace) =>
      AppProfile.resolveModeByNamespace(namespace)?.id ?? namespace,
    refreshPolicy: (mode, reason) =>
      getClientConfigService().requestModuleRefresh(
        ENTERPRISE_SETTINGS_SOURCE_ID,
        WEB_PUBLISHING_MODULE_KEY,
        mode,
        reason,
      ),
    log,
  }));
}

/** Lets agents publish pages, until disposed. */
export function startPageTools(): Dispose {
  const pages = getPages();
  const registry = BuiltinToolRegistry.getInstance();
  const publishTool = builtinToolPrefix + pageToolNames.publish;
  toolConfirmationRegistry.register(publishTool, createPublishConfirmationHandler(pages), {
    isAnswerableInChat: true,
  });
  const disposals = [
    ...createPageTools(pages).map((tool) => registry.registerTool(tool)),
    () => toolConfirmationRegistry.unregister(publishTool),
  ];
  return () => disposeAll(disposals);
}

/** Shows published pages among the artifacts and follows the organisation's rule about publishing, until disposed. */
export function startPages(): Dispose {
  const pages = getPages();
  const registry = BuiltinToolRegistry.getInstance();
  pages.policy.follow(enterpriseWebPublishing.get());
  const disposals = [
    followArtifactSpace(({ artifactSpaceService }) => {
      const followProfile = (): void =>
        artifactSpaceService.setPageSource(
          isCapabilityOpen() ? () => listPagesAsArtifacts(pages) : undefined,
        );
      followProfile();
      const stop = AppProfile.onRuntimeChange(followProfile);
      return () => disposeAll([stop, () => artifactSpaceService.setPageSource(undefined)]);
    }),
    exposeFeatureFlag(pagesFlag, {
      get: isCapabilityOpen,
      onChange: AppProfile.onRuntimeChange,
    }),
    enterpriseWebPublishing.onChange((state) => {
      const wasAllowed = pages.policy.getCurrentState().publishAllowed;
      pages.policy.follow(state);
      const isAllowed = pages.policy.getCurrentState().publishAllowed;
      if (isAllowed !== wasAllowed) registry.announceVisibilityChange();
    }),
  ];
  return () => disposeAll(disposals);
}
