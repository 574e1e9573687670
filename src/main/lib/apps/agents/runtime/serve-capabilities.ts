import type { AgentExecutionConversations } from '#main/lib/data/chats/agent-conversations/execution-conversations.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import { hasErrorCode } from '#shared/errors.ts';
import { createReminderCapability } from '../../capabilities/session-capabilities.ts';
import { createInstalledOwnerId } from '../../constants.ts';
import type { AppSkillPackageStore } from '../../host/app-skill-store.ts';
import type { InstalledApp } from '../../host/installed-app.ts';
import type { AppCapability } from '../../host/runtime-source.ts';
import { createSkillCapability } from '../../host/skill-capability.ts';
import { createContentCapability } from '../content/content-capability.ts';
import { AppTaskForks } from '../forks/task-forks.ts';
import type { openAgentPresentation } from '../presentation/connect-presentation.ts';
import { prefillMessage } from '../presentation/message-box.ts';
import type { AppSessionManagement } from '../sessions/management/app-sessions.ts';
import { createSessionsCapability } from '../sessions/management/sessions-capability.ts';
import type { SessionCreationRepository } from '../sessions/own-agent/session-store.ts';
import type { OpenTaskSessions } from '../sessions/tasks/connect-tasks.ts';
import { serveTaskSessions } from '../sessions/tasks/task-capability.ts';
import { createAgentCapability } from './agent-capability.ts';
import type { AgentCapabilityRuntime } from './agent-capability-runtime.ts';
import type { AgentDeps } from './environment.ts';

/** What the host does for the code of applications that works with agents, but for their schedules. */
type CapabilityName = 'agent' | 'content' | 'reminders' | 'sessions' | 'skills';

interface Agents {
  readonly runtime: AgentCapabilityRuntime;
  readonly sessions: SessionCreationRepository;
  readonly conversations: AgentExecutionConversations;
  readonly tasks: OpenTaskSessions;
  readonly management: AppSessionManagement;
  readonly presentation: Pick<ReturnType<typeof openAgentPresentation>, 'content' | 'forks'>;
  readonly skills: AppSkillPackageStore;
}

export function createCapabilities(
  deps: AgentDeps,
  agents: Agents,
): Readonly<Record<CapabilityName, AppCapability>> {
  const { host, environment } = deps;
  const { management, presentation, sessions, skills, tasks } = agents;
  return {
    agent: serveAgents(deps, agents),
    content: createContentCapability(presentation.content),
    skills: createSkillCapability({
      store: skills,
      confirmSharing: environment.confirmSharedSkill,
      isCurrent: (app) => host.isCurrent(app),
    }),
    reminders: createReminderCapability({
      reminders: tasks.reminders,
      requireSession(appId, { kind, sessionId }) {
        if (tasks.bindings.isDeskSessionOf(appId, sessionId)) return { kind: 'desk', sessionId };
        if (kind !== 'native') sessions.assertExisting({ appId, appSessionId: sessionId });
        else throw new AgentCapabilityError('SESSION_NOT_FOUND', 'Session not found');
        return { kind: 'agentDock', sessionId };
      },
      findPackageOperationId: (appId) => host.findInstalled(appId)?.operationId,
    }),
    sessions: createSessionsCapability(
      management,
      ({ appId, installationId }) => host.findInstalled(appId)?.installationId === installationId,
    ),
  };
}

/** Serves the sessions with the agents of applications, and the tasks that applications open for the user. */
function serveAgents(
  { host, environment }: AgentDeps,
  { runtime, sessions, conversations, tasks, presentation }: Agents,
): AppCapability {
  const { chats, deletion, forks, viewedConversation: viewed } = environment;
  const isCurrent = (app: InstalledApp): boolean => host.isCurrent(app);
  const findConversation = (session: { readonly appId: string; readonly appSessionId: string }) => {
    try {
      const { agent } = sessions.requireSession(session);
      return conversations.getExisting({ ...session, agent });
    } catch (error) {
      if (hasErrorCode(error, 'AGENT_CONVERSATION_NOT_FOUND')) return undefined;
      throw error;
    }
  };
  const serveOwnAgent = createAgentCapability({
    runtime,
    sessions,
    forks: presentation.forks,
    isCurrent,
    prefillMessage: (...request) =>
      prefillMessage(...request, { bindings: tasks.bindings, viewed }),
    findConversation,
    prepareDeletion(session) {
      const conversation = findConversation(session);
      if (conversation && chats.sessions.isTaskRunning(conversation.subChatId)) {
        throw new AgentCapabilityError('SESSION_BUSY', 'The agent is working in this session');
      }
      return async () => {
        if (conversation) await deletion.moveToTrash([conversation.chatId]);
      };
    },
  });
  return serveTaskSessions(
    {
      ...tasks,
      createSession: (...request) => runtime.createDeskSession(...request),
      refreshAgent: (...request) => runtime.refreshTaskSessionAgent(...request),
      forks: new AppTaskForks(() => ({ ...tasks, chats: forks })),
      getBridge: (appId) =>
        runtime.getOrCreateBridge({ ownerId: createInstalledOwnerId(appId), appId }),
      isCurrent,
    },
    serveOwnAgent,
  );
}
