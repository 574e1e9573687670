import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getSessionModelRouteService } from '#main/lib/agent-engines/engines.ts';
import { getChatSessions } from '#main/lib/chat-sessions/chat-sessions.ts';
import { chatWindowBroadcast } from '#main/lib/chat-sessions/fan-out/window-broadcast.ts';
import { getChatLifecycle } from '#main/lib/chat-sessions/lifecycle/chat-lifecycle.ts';
import { createNewSubChat } from '#main/lib/chat-sessions/lifecycle/new-session.ts';
import { turnInputRepository } from '#main/lib/data/turn-inputs/turn-input-repository.ts';
import { chatWorkspaces } from '#main/lib/data/workspaces/chat-workspaces.ts';
import { notifyOfPairingRequest } from '#main/lib/desktop-presence/notifications/pairing-notification.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { getSkillService } from '#main/lib/extensions/skill-management/skill-service.ts';
import { BuiltinToolRegistry } from '#main/lib/host-tools/registry/builtin-tool-registry.ts';
import { createIdentityEncryptionProvider } from '#main/lib/mcp/connectors/connector-encryption.ts';
import { pauseOrphanedTasks } from '#main/lib/scheduled-tasks/pause-orphaned-tasks.ts';
import { getScheduledTasks } from '#main/lib/scheduled-tasks/scheduled-tasks.ts';
import { assertDeliverableFile } from '../media/deliverable-files.ts';
import type { InboundEnvironment } from './inbound-environment.ts';

export function getApplicationEnvironment(): InboundEnvironment {
  return {
    getChatSessions,
    creation: getChatLifecycle().creation,
    createNewSubChat: (chatId) => createNewSubChat(chatId, getSessionModelRouteService()),
    inputs: turnInputRepository,
    uploads: chatWorkspaces,
    listSkills: () => getSkillService().getAllSkillsForDisplay(),
    windows: chatWindowBroadcast,
    tools: BuiltinToolRegistry.getInstance(),
    encryption: createIdentityEncryptionProvider(() => getShell().secrets),
    assertDeliverableFile,
    pauseOrphanedTasks: (orphan) => pauseOrphanedTasks(getScheduledTasks, orphan),
    notifyOfPairingRequest: (name) => notifyOfPairingRequest(name, requireChatIdentityScope()),
  };
}
