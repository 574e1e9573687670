import { getUtilityModelClient } from '#main/lib/agent-engines/engines.ts';
import { getChatSessions } from '#main/lib/chat-sessions/chat-sessions.ts';
import { getChatLifecycle } from '#main/lib/chat-sessions/lifecycle/chat-lifecycle.ts';
import { agentTurnEventStream } from '#main/lib/chat-sessions/turn-events/agent-turn-event-stream.ts';
import { chatWorkspaces } from '#main/lib/data/workspaces/chat-workspaces.ts';
import { getDesktopPresence } from '#main/lib/desktop-presence/desktop-presence.ts';
import { getSkillService } from '#main/lib/extensions/skill-management/skill-service.ts';
import { getMcpRuntime } from '#main/lib/mcp/mcp-runtime.ts';
import { runtimeInteractionCoordinator } from '#main/lib/permissions/interactions/interaction-coordinator.ts';
import { pendingApprovals } from '#main/lib/permissions/interactions/pending-approvals.ts';
import { getScheduledTasks } from '#main/lib/scheduled-tasks/scheduled-tasks.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { AgentEnvironment } from './agents/runtime/environment.ts';
import { confirmSchedules, confirmSharedSkill } from './confirmations.ts';
import { observeMountedViewWindowClosed } from './views/page-requests.ts';

/** Returns what the agents of applications need of the user's conversations. */
export function createAgentEnvironment(scope: LocalIdentityScope): AgentEnvironment {
  const { creation, deletion, forks } = getChatLifecycle();
  return {
    chats: getChatSessions(),
    creation,
    deletion,
    forks,
    models: getUtilityModelClient(),
    viewedConversation: {
      read() {
        const { preferences, window } = getDesktopPresence().receivers.receiver(scope) ?? {};
        const subChatId = preferences?.viewedLocalSubChatId;
        return subChatId && window ? { subChatId, webContentsId: window.page.id } : undefined;
      },
      onReported: (listener) => getDesktopPresence().receivers.onReady(listener),
      onWindowClosed: observeMountedViewWindowClosed,
    },
    schedules: { getScheduledTasks: () => getScheduledTasks(), confirmSchedules },
    confirmSharedSkill,
    turnEvents: agentTurnEventStream,
    interactions: runtimeInteractionCoordinator,
    approvals: pendingApprovals,
    getUploadsDirectory: (chatId) => chatWorkspaces.prepareUploadsDirectory(chatId),
    listInstalledSkills: () => getSkillService().list(),
    findApplicationTools: (serverName) => getMcpRuntime().findApplicationTools(serverName),
  };
}
