import type { ChatCreation } from '#main/lib/chat-sessions/lifecycle/chat-creation.ts';
import type { ChatDeletion } from '#main/lib/chat-sessions/lifecycle/chat-deletion.ts';
import type { TurnExtensions } from '#main/lib/chat-sessions/turns/turn-extensions.ts';
import type { AgentExecutionConversations } from '#main/lib/data/chats/agent-conversations/execution-conversations.ts';
import { NativeConversationRepository } from '#main/lib/data/chats/agent-conversations/native-conversations.ts';
import { onManagedConversationChanged } from '#main/lib/data/chats/core/conversation-changes.ts';
import { deskComponentBinding } from '#main/lib/data/chats/managed-conversations.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import type { AppAgentDatabaseManager } from '../../database/database-manager.ts';
import type { RequestLimit } from '../../request-limit.ts';
import { SessionReminderSlots } from '../own-agent/session-reminders.ts';
import type { SessionCreationRepository } from '../own-agent/session-store.ts';
import { NativeDeskSessionManagementRepository } from '../management/tasks/task-management.ts';
import {
  normalizeDeskComponentConversationBinding,
  readChatDeskComponentBindingForSubChat,
} from './component-binding.ts';
import {
  createSessionReminderHost,
  type TaskAgentSession,
  findTaskAgentSession,
  registerDeskSessionExecutionGuard,
} from './task-extensions.ts';
import { TaskCreation } from './task-creation.ts';
import { NativeDeskSessionRepository } from './task-sessions.ts';
import { NativeDeskTurnService } from './task-turns.ts';
import { SessionHostBindings } from './session-bindings.ts';

const log = createCategoryLogger('AppAgents');

type TurnDeps = ConstructorParameters<typeof NativeDeskTurnService>[0];

/** The conversations of the user. */
interface Environment extends Pick<
  TurnDeps,
  'chats' | 'turnEvents' | 'interactions' | 'approvals' | 'getUploadsDirectory' | 'checkMessage'
> {
  readonly creation: Pick<ChatCreation, 'createChat'>;
  readonly deletion: Pick<ChatDeletion, 'moveToTrash'>;
}

interface Deps {
  readonly databases: Pick<AppAgentDatabaseManager, 'forApp' | 'find' | 'all'>;
  /** The sessions that applications have with their own agents. */
  readonly definitions: Pick<SessionCreationRepository, 'definitionFor'>;
  readonly conversations: Pick<AgentExecutionConversations, 'ensure' | 'getExisting'>;
  readonly environment: Environment;
  readonly limit: RequestLimit;
}

export type OpenTaskSessions = ReturnType<typeof openTaskSessions>;

/** Returns the tasks that an identity's applications have opened, with their turns. */
export function openTaskSessions({
  databases,
  definitions,
  conversations,
  environment,
  limit,
}: Deps) {
  const { chats, creation, deletion } = environment;
  const sessions = new NativeDeskSessionRepository({
    databases,
    deletion,
    chats: chats.sessions,
  });
  const turns = new NativeDeskTurnService({
    ...environment,
    databases,
    sessions,
    limit,
    onAnswerChanged: (sessionId) => sessions.announceUpdate(sessionId),
  });
  return {
    sessions,
    creation: new TaskCreation({ databases, sessions, creation }),
    turns,
    definitions,
    bindings: new SessionHostBindings({ databases, taskSessions: sessions, conversations }),
    reminders: new SessionReminderSlots((appId) => databases.forApp(appId)),
    management: new NativeDeskSessionManagementRepository({
      sessions,
      readResponses: ({ subChatId }, count) => turns.readLatest(subChatId, count),
      conversations: new NativeConversationRepository(),
      onChanged: ({ sessionId }) => sessions.announceUpdate(sessionId),
    }),
    dispose: (): void => turns.dispose(),
  };
}

/** Lets turns know the application whose task they run in. `open` is called only for such tasks. */
export function connectTaskSessions(
  {
    extensions,
    assertContribution,
  }: {
    readonly extensions: Pick<TurnExtensions, 'scopes' | 'deskSessionHosts'>;
    /** Throws unless the application is installed and has what the task was opened with. */
    readonly assertContribution: (appId: string, contributionId: string) => void;
  },
  open: () => OpenTaskSessions,
): {
  /** Returns the session that a conversation runs, for the policy of its turns. */
  readonly findTaskSession: (subChatId: string) => TaskAgentSession | undefined;
  readonly dispose: Dispose;
} {
  const disposals = [
    registerDeskSessionExecutionGuard(extensions, { open, assertContribution }),
    extensions.deskSessionHosts.register(createSessionReminderHost(() => open().reminders)),
    onManagedConversationChanged((chatId, _type, _subChatId, target) => {
      if (!target?.isPermanent) return;
      const binding = deskComponentBinding.read({ ext: target.metadata });
      const { appId } = normalizeDeskComponentConversationBinding(binding) ?? {};
      if (appId === undefined) return;
      try {
        open().sessions.forgetTask(appId, chatId);
      } catch (error) {
        // The task itself is gone already.
        log.warn('Failed to forget a deleted task', { appId, error: errorMessage(error) });
      }
    }),
  ];
  return {
    findTaskSession: (subChatId) =>
      readChatDeskComponentBindingForSubChat(subChatId)?.binding
        ? findTaskAgentSession(subChatId, open())
        : undefined,
    dispose: () => disposeAll(disposals),
  };
}
