import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import {
  getMainSessionRuntimes,
  getModelCatalogService,
  getModelProxy,
  getSessionModelRouteService,
} from '#main/lib/agent-engines/engines.ts';
import { saveMessage } from '#main/lib/data/messages/message-writes.ts';
import { getDevizovevDir, getDevizovevPath } from '#main/lib/data/paths/path-manager.ts';
import { publishConversationFact } from '#main/lib/data/session-history/conversation-facts.ts';
import { turnInputRepository } from '#main/lib/data/turn-inputs/turn-input-repository.ts';
import { chatWorkspaces } from '#main/lib/data/workspaces/chat-workspaces.ts';
import { getPluginRuntime } from '#main/lib/extensions/plugin-runtime/active-plugin-runtime.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { trackingService } from '#main/lib/observability/tracking-service.ts';
import { getMcpRuntime } from '#main/lib/mcp/mcp-runtime.ts';
import { getAutoReviewRegistry } from '#main/lib/permissions/auto-review/auto-review.ts';
import { assertNoSensitiveWords } from '#main/lib/permissions/hooks/sensitive-words.ts';
import { checkPromptWithUserHooks } from '#main/lib/permissions/hooks/user/user-hooks.ts';
import { sensitiveCredentialVault } from '#main/lib/security/vault/vault.ts';
import { resolveApiErrorTextKey } from '#shared/messages/api-error-texts.ts';
import { type ChatSessions, createChatSessions } from './create-chat-sessions.ts';
import { getAgentLoopDebugObserver } from './debug-recorder/debug-recorder.ts';
import { turnReplayTranscripts } from './replay/turn-replay-transcripts.ts';
import { registerEngineModeEngine } from './engine-turns/register-engines.ts';
import { registerTurnEnvironment } from './turns/turn-environment.ts';
import { buildAgentOptions } from './executor/agent-options.ts';
import { identityCompletions } from './fan-out/identity-completions.ts';
import { getServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import { pendingApprovals } from '#main/lib/permissions/interactions/pending-approvals.ts';
import { streamErrorPrechecks } from './fan-out/stream-error-prechecks.ts';
import { registerTurnHooks } from './hooks/turn-hooks.ts';
import { registerReviewFeed } from './review/review-feed.ts';
import { addSafetyGuidance } from './review/safety-guidance-policy.ts';
import { agentTurnEventStream } from './turn-events/agent-turn-event-stream.ts';
import { registerHostExtensions } from './host-extensions.ts';
import { chatWindowBroadcast } from './fan-out/window-broadcast.ts';
import { getClientApprovals, getProfileHooks } from '#main/lib/permissions/hooks/hooks.ts';
import { runtimeInteractionCoordinator } from '#main/lib/permissions/interactions/interaction-coordinator.ts';
import { RuntimeMediaAssetStore } from './media/runtime-media-asset-store.ts';
import { getSessionTitleService } from './titles/session-title-service.ts';
import { isAgentMessageSteeringEnabled } from './steering/steering-switch.ts';

let chatSessions: ChatSessions | undefined;

export function getChatSessions(): ChatSessions {
  chatSessions ??= createApplicationChatSessions();
  return chatSessions;
}

function createApplicationChatSessions(): ChatSessions {
  const mediaStore = new RuntimeMediaAssetStore({
    getUploadsDirectory: (chatId) => chatWorkspaces.prepareUploadsDirectory(chatId),
  });
  const apiErrors = { resolveApiErrorKey };
  const created = createChatSessions({
    inputs: turnInputRepository,
    runtimes: getMainSessionRuntimes(),
    getDeferredServices: (subChatId) => getMcpRuntime().getDeferredServices(subChatId),
    displayCall: (...call) => getMcpRuntime().displayCall(...call),
    routes: getSessionModelRouteService(),
    windows: chatWindowBroadcast,
    interactions: runtimeInteractionCoordinator,
    completions: identityCompletions,
    catalog: getModelCatalogService(),
    titles: getSessionTitleService(),
    projection: {
      messages: { saveMessage },
      publishFact: publishConversationFact,
      vault: sensitiveCredentialVault,
      artifactMetrics: {
        findLocalArtifactMetricsTurn: (subChatId) => ({
          observeOnlineArtifactCard(...card): void {
            for (const observe of created.extensions.artifactCardObservers.all) {
              observe(subChatId, ...card);
            }
          },
        }),
      },
    },
    prechecks: streamErrorPrechecks,
    turnEvents: agentTurnEventStream,
    approvals: pendingApprovals,
    mediaStore,
    buildAgentOptions,
    pluginRuntime: getPluginRuntime(),
    checkPrompt: async (message, signal) => {
      assertNoSensitiveWords(message.prompt);
      return [
        ...(await getProfileHooks().checkPrompt(message, signal)),
        ...(await checkPromptWithUserHooks(message, signal)),
      ];
    },
    approvePrompt: (message) => getClientApprovals().approvePrompt(message),
    tracking: trackingService,
    getAccount: () => getAuthManagerV2().getCommittedAuthContextSnapshot(),
    isSteeringEnabled: isAgentMessageSteeringEnabled,
    workspaces: chatWorkspaces,
    apiErrors,
    transcriptReader: turnReplayTranscripts,
    getAgentHome: getDevizovevDir,
    debug: getAgentLoopDebugObserver(),
    isPremiumEdition: () => getServiceEndpoints().isPremiumEdition(),
    log: createCategoryLogger('ChatSession'),
  });
  registerHostExtensions(created.extensions);
  registerTurnEnvironment(created.extensions);
  registerTurnHooks(created.extensions);
  registerReviewFeed(created.extensions, getAutoReviewRegistry());
  created.extensions.policies.register(addSafetyGuidance);
  registerEngineModeEngine(created, {
    buildAgentOptions,
    getModelProxy,
    loadPrograms: async () =>
      (await import('./engine-turns/engine-programs.ts')).installedEnginePrograms,
    fetch: (input, init) => getNetworkRuntime().getFetch()(input, init),
    temporaryDirectory: () => getDevizovevPath('tmp'),
    mediaStore,
    apiErrors,
    log: createCategoryLogger('EngineTurns'),
  });
  return created;
}

/** Chooses the text for exhausted credits, which depends on whether the user or an organisation pays. */
function resolveApiErrorKey(code: number): string {
  const edition = getAuthManagerV2().getCommittedAuthContextSnapshot()?.edition;
  return resolveApiErrorTextKey(code, edition ? edition.tier === 'personal' : undefined);
}
