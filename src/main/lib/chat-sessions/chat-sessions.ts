import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import {
  getMainSessionRuntimes,
  getModelCatalogService,
  getSessionModelRouteService,
} from '#main/lib/agent-engines/engines.ts';
import { saveMessage } from '#main/lib/data/messages/message-writes.ts';
import { publishConversationFact } from '#main/lib/data/session-history/conversation-facts.ts';
import { turnInputRepository } from '#main/lib/data/turn-inputs/turn-input-repository.ts';
import { chatWorkspaces } from '#main/lib/data/workspaces/chat-workspaces.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { trackingService } from '#main/lib/observability/tracking-service.ts';
import {
  ENTERPRISE_CREDIT_EXHAUSTION_ERROR_KEY,
  PERSONAL_CREDIT_EXHAUSTION_ERROR_KEY,
} from '#shared/messages/agent-error-codes.ts';
import { type ChatSessions, createChatSessions } from './create-chat-sessions.ts';
import { buildAgentOptions } from './executor/agent-options.ts';
import { identityCompletions } from './fan-out/identity-completions.ts';
import { getServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import { pendingApprovals } from '#main/lib/permissions/interactions/pending-approvals.ts';
import { streamErrorPrechecks } from './fan-out/stream-error-prechecks.ts';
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
  const created = createChatSessions({
    inputs: turnInputRepository,
    runtimes: getMainSessionRuntimes(),
    routes: getSessionModelRouteService(),
    windows: chatWindowBroadcast,
    interactions: runtimeInteractionCoordinator,
    completions: identityCompletions,
    catalog: getModelCatalogService(),
    titles: getSessionTitleService(),
    projection: { messages: { saveMessage }, publishFact: publishConversationFact },
    prechecks: streamErrorPrechecks,
    turnEvents: agentTurnEventStream,
    approvals: pendingApprovals,
    mediaStore: new RuntimeMediaAssetStore({
      getUploadsDirectory: (chatId) => chatWorkspaces.getChatUploadsDirectoryById(chatId),
    }),
    buildAgentOptions,
    checkPrompt: (message, signal) => getProfileHooks().checkPrompt(message, signal),
    approvePrompt: (message) => getClientApprovals().approvePrompt(message),
    tracking: trackingService,
    isSteeringEnabled: isAgentMessageSteeringEnabled,
    workspaces: chatWorkspaces,
    apiErrors: { resolveApiErrorKey },
    isPremiumEdition: () => getServiceEndpoints().isPremiumEdition(),
    log: createCategoryLogger('ChatSession'),
  });
  registerHostExtensions(created.extensions);
  return created;
}

/** Chooses the text for exhausted credits, which depends on whether the user or an organisation pays. */
function resolveApiErrorKey(code: number): string | undefined {
  const edition = getAuthManagerV2().getCommittedAuthContextSnapshot()?.edition;
  if (code !== 402 || !edition) return undefined;
  return edition.tier === 'personal'
    ? PERSONAL_CREDIT_EXHAUSTION_ERROR_KEY
    : ENTERPRISE_CREDIT_EXHAUSTION_ERROR_KEY;
}
