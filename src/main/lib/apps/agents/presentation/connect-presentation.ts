import type Database from 'better-sqlite3';
import type { ChatDeletion } from '#main/lib/chat-sessions/lifecycle/chat-deletion.ts';
import type { ChatForks } from '#main/lib/chat-sessions/lifecycle/chat-forks.ts';
import type { TurnExtensions } from '#main/lib/chat-sessions/turns/turn-extensions.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { hasContentDatabase, openContentDatabase } from '../content/content-database.ts';
import { AgentContentService } from '../content/content-service.ts';
import { findRequestedContent, registerTurnContent } from '../content/turn-content.ts';
import type { AppAgentDatabaseManager } from '../database/database-manager.ts';
import { findAgentTaskBinding, ResponseForkService } from '../forks/response-forks.ts';
import type { AgentContentRef } from '../response-model.ts';
import type { NativeDeskSessionRepository } from '../sessions/tasks/task-sessions.ts';
import type { SessionCreationRepository } from '../sessions/own-agent/session-store.ts';
import { NewAgentConversations, provideAgentConversations } from './new-conversations.ts';

const cleanupTimeoutMs = 5000;

interface Deps extends Omit<ConstructorParameters<typeof NewAgentConversations>[0], 'sessions'> {
  /** Holds a folder for each application. */
  readonly dataDirectory: string;
  readonly databases: Pick<AppAgentDatabaseManager, 'forApp' | 'assertCurrentAccess'>;
  readonly sessions: SessionCreationRepository;
  /** The tasks that applications have opened. */
  readonly tasks: Pick<NativeDeskSessionRepository, 'retrieve' | 'onChanged'>;
  readonly forks: Pick<ChatForks, 'forkConversationFromMessage'>;
  readonly deletion: Pick<ChatDeletion, 'permanentlyDeleteChatWithCleanup'>;
  readonly log: Pick<CategoryLogger, 'warn'>;
}

type AgentPresentation = ReturnType<typeof openAgentPresentation>;

/** Opens what users and applications do with the conversations of an identity's agents, beside asking them. */
export function openAgentPresentation(deps: Deps) {
  const { dataDirectory, databases, sessions, tasks, forks, log } = deps;
  let connection: Database.Database | undefined;
  const content = new AgentContentService({
    getConnection: () => (connection ??= openContentDatabase(dataDirectory)),
    assertCurrentAccess: () => databases.assertCurrentAccess(),
    resolveSession(appId, appSessionId, { active }) {
      const { status } =
        tasks.retrieve({ appId }, appSessionId)?.session ??
        sessions.requireSession({ appId, appSessionId });
      if (!active || status === 'active') return;
      throw new AgentCapabilityError('SESSION_ARCHIVED', 'The session is not active');
    },
  });
  const removeContent: Parameters<typeof sessions.onChanged>[0] = ({ sessionId, type }) => {
    if (type !== 'deleted' || !hasContentDatabase(dataDirectory)) return;
    try {
      content.deleteSession(sessionId, { deadlineAt: Date.now() + cleanupTimeoutMs });
    } catch (error) {
      log.warn('Failed to remove the content of a session', { error: errorMessage(error) });
    }
  };
  const stopFollowing = [sessions.onChanged(removeContent), tasks.onChanged(removeContent)];
  return {
    content,
    hasContent: () => hasContentDatabase(dataDirectory),
    findRequestedContent: (appId: string, messageId: string): readonly AgentContentRef[] =>
      findRequestedContent(databases.forApp(appId), messageId),
    forks: new ResponseForkService({ ...deps, chats: forks }),
    newConversations: new NewAgentConversations(deps),
    dispose(): void {
      disposeAll(stopFollowing);
      connection?.close();
    },
  };
}

/** Connects the windows and the turns with the conversations of applications' agents, which `open` opens when needed. */
export function connectAgentPresentation(
  {
    extensions,
    forks,
    isInstalled,
    log,
  }: {
    readonly extensions: Pick<TurnExtensions, 'prepareHooks' | 'consumers'>;
    readonly forks: Pick<ChatForks, 'registerDeskForks'>;
    readonly isInstalled: (appId: string) => boolean;
    readonly log: Pick<CategoryLogger, 'warn'>;
  },
  open: () => AgentPresentation,
): Dispose {
  const getContent = (): AgentContentService => open().content;
  const disposals = [
    registerTurnContent(extensions, {
      hasContent: () => open().hasContent(),
      getContent,
      findRequested: (...response) => open().findRequestedContent(...response),
      log,
    }),
    forks.registerDeskForks({
      getChatDeskComponentBinding: findAgentTaskBinding,
      // Without the application, the user goes on in an ordinary task.
      fork: (target, copy) =>
        isInstalled(target.appId) ? open().forks.forkTask(target, copy) : copy({}),
    }),
    provideAgentConversations(() => open().newConversations),
  ];
  return () => disposeAll(disposals);
}
