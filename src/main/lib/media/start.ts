import { fetchAsAccount } from '#main/auth/api/access-token-refresh.ts';
import { getChatSessions } from '#main/lib/chat-sessions/chat-sessions.ts';
import { getFileService } from '#main/lib/files/access/file-service.ts';
import { BuiltinToolRegistry } from '#main/lib/host-tools/registry/builtin-tool-registry.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { trackingService } from '#main/lib/observability/tracking-service.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { mediaContext } from './context.ts';
import { MaasMediaGenerationGateway } from './gateway/maas-gateway.ts';
import { MediaGenerationService } from './media-generation-service.ts';
import { getMediaBaseUrl, listMediaRoutes, onMediaServerChanged } from './media-settings.ts';
import { createMediaTools } from './media-tools.ts';
import { getMediaRouterBundle } from './router/bundle.ts';

/** Registers the media tools until disposed. Agents see them once a media server has been set. */
export function startMediaGeneration(): Dispose {
  const log = createCategoryLogger('Media');
  const fetch = getNetworkRuntime().getFetch();
  const getCurrentTurnId = (subChatId: string) =>
    getChatSessions().sessions.getRunningTurn(subChatId)?.hostTurnId;
  const tools = createMediaTools({
    service: new MediaGenerationService({
      gateway: new MaasMediaGenerationGateway({
        getBaseUrl: getMediaBaseUrl,
        request: fetchAsAccount,
        fetch,
        log,
      }),
      authorize: (file) => getFileService().authorize(file),
      track: (event) => trackingService.track(event),
      readActiveContext: (subChatId) =>
        getChatSessions().sessions.getRunningTurn(subChatId)?.callerContext,
    }),
    listRoutes: listMediaRoutes,
    getRouter: getMediaRouterBundle,
    createContext: (call) => mediaContext(call, { getCurrentTurnId, log }),
  });
  const registry = BuiltinToolRegistry.getInstance();
  const disposals = [
    ...tools.map((tool) => registry.registerTool(tool)),
    onMediaServerChanged(() => registry.announceVisibilityChange()),
  ];
  return () => disposeAll(disposals);
}
