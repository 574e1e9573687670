import type { UtilityModelClient } from '#main/lib/agent-engines/model-gateway/utility-model-client.ts';
import type { ChatSessions } from '#main/lib/chat-sessions/create-chat-sessions.ts';
import type { ChatCreation } from '#main/lib/chat-sessions/lifecycle/chat-creation.ts';
import type { ChatDeletion } from '#main/lib/chat-sessions/lifecycle/chat-deletion.ts';
import type { ChatForks } from '#main/lib/chat-sessions/lifecycle/chat-forks.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { AuthorizeApp } from '../../host/app-agent-access.ts';
import type { AppHostService } from '../../host/app-host-service.ts';
import type { InstalledApp } from '../../host/installed-app.ts';
import type { HostIdentityLease } from '../../identity/host-identity.ts';
import type { AgentOwner } from '../owner/agent-owner.ts';
import type { AgentPolicyDeps } from '../policy/agent-policies.ts';
import type { ViewedConversation } from '../presentation/active-session.ts';
import type { ScheduleEnvironment } from '../schedules/connect-schedules.ts';

type OwnerDeps = ConstructorParameters<typeof AgentOwner>[0];

/** The conversations of the user, in which the agents of applications work. */
export interface AgentEnvironment
  extends
    Omit<OwnerDeps, 'chats' | 'log'>,
    Pick<AgentPolicyDeps, 'listInstalledSkills' | 'findApplicationTools' | 'findConnectorTools'> {
  readonly chats: Pick<ChatSessions, 'submitter' | 'sessions' | 'queue' | 'extensions'>;
  readonly creation: Pick<ChatCreation, 'createChat'>;
  readonly forks: Pick<ChatForks, 'forkConversationFromMessage' | 'registerDeskForks'>;
  readonly deletion: Pick<ChatDeletion, 'moveToTrash' | 'permanentlyDeleteChatWithCleanup'>;
  readonly schedules: ScheduleEnvironment;
  /** Asks the user whether their own agent may have a skill of an application. */
  readonly confirmSharedSkill: (app: InstalledApp, document: string) => Promise<boolean>;
  readonly viewedConversation: ViewedConversation;
  /** Summarises and finds conversations. */
  readonly models: Pick<UtilityModelClient, 'query'>;
}

/** The applications of an identity, and the conversations in which their agents work. */
export interface AgentDeps {
  readonly host: AppHostService;
  readonly lease: HostIdentityLease;
  readonly dataDirectory: string;
  readonly environment: AgentEnvironment;
  readonly authorize?: AuthorizeApp;
  readonly log: CategoryLogger;
}
