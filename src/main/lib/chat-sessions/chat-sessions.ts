import {
  getMainSessionRuntimes,
  getSessionModelRouteService,
} from '#main/lib/agent-engines/engines.ts';
import { saveMessage } from '#main/lib/data/messages/message-writes.ts';
import { turnInputRepository } from '#main/lib/data/turn-inputs/turn-input-repository.ts';
import { chatWorkspaces } from '#main/lib/data/workspaces/chat-workspaces.ts';
import { createCategoryLogger } from '#main/lib/observability/logger.ts';
import { type ChatSessions, createChatSessions } from './create-chat-sessions.ts';
import { buildAgentOptions } from './executor/agent-options.ts';
import { identityCompletions } from './fan-out/identity-completions.ts';
import { chatWindowBroadcast } from './fan-out/window-broadcast.ts';
import { getInteractionCoordinator } from './interactions/interaction-coordinator.ts';
import { RuntimeMediaAssetStore } from './media/runtime-media-asset-store.ts';
import { getProfileHooks } from './permissions/permissions.ts';
import { isAgentMessageSteeringEnabled } from './steering/steering-switch.ts';

let chatSessions: ChatSessions | undefined;

export function getChatSessions(): ChatSessions {
  chatSessions ??= createChatSessions({
    inputs: turnInputRepository,
    runtimes: getMainSessionRuntimes(),
    routes: getSessionModelRouteService(),
    windows: chatWindowBroadcast,
    interactions: getInteractionCoordinator(),
    completions: identityCompletions,
    messages: { saveMessage },
    mediaStore: new RuntimeMediaAssetStore({
      getUploadsDirectory: (chatId) => chatWorkspaces.getChatUploadsDirectoryById(chatId),
    }),
    buildAgentOptions,
    checkPrompt: (message, signal) => getProfileHooks().checkPrompt(message, signal),
    isSteeringEnabled: isAgentMessageSteeringEnabled,
    workspaces: chatWorkspaces,
    // Nobody follows conversations without a window yet.
    publishFact: () => {},
    log: createCategoryLogger('ChatSession'),
  });
  return chatSessions;
}
