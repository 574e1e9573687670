import {
  AgentExecutionConversationRepository,
  type AgentExecutionConversations,
  type ExecutionIdentity,
  type ExecutionTarget,
} from '#main/lib/data/chats/agent-conversations/execution-conversations.ts';
import { getSubChatById } from '#main/lib/data/chats/read-chats.ts';
import { getWorkspaceCwdByChatId } from '#main/lib/data/workspaces/chat-directories.ts';
import { AgentCapabilityError, isSameSession, type SessionReference } from '#shared/apps/errors.ts';
import { hasErrorCode } from '#shared/errors.ts';
import type {
  BoundSession,
  NativeViewSource,
  SessionHostBinding,
} from '../../../views/native-views.ts';
import type { AppAgentDatabaseManager } from '../../database/database-manager.ts';
import type { AgentAcceptanceSnapshot } from '../../response-model.ts';
import { AgentSessionService } from '../own-agent/agent-sessions.ts';
import { readAgentDockChatBinding } from '../own-agent/conversation.ts';
import type { NativeDeskSessionRepository } from './task-sessions.ts';

/** A session with its owner. The last field is set for a session of an application's own agent. */
export interface OwnedSession extends SessionReference {
  readonly appId?: string;
  readonly agent?: AgentAcceptanceSnapshot;
}

interface Deps {
  readonly databases: Pick<AppAgentDatabaseManager, 'all'>;
  readonly taskSessions: Pick<
    NativeDeskSessionRepository,
    'creatorFor' | 'persistentIdentity' | 'persistentSessionForParent' | 'findBySubChat'
  >;
  readonly conversations: Pick<AgentExecutionConversations, 'ensure' | 'getExisting'>;
}

/**
 * Knows which conversation runs which session. It reads the stored sessions each time, so that a check sees every change.
 * The session of a task that no application has opened has the id of its conversation.
 */
export class SessionHostBindings {
  readonly #deps: Deps;
  readonly #executions = new AgentExecutionConversationRepository();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns undefined if there is no session with this id. */
  reference(sessionId: string): OwnedSession | undefined {
    const creator = this.#deps.taskSessions.creatorFor(sessionId);
    if (creator) return { kind: 'desk', sessionId, appId: creator.appId };
    for (const [appId, database] of this.#deps.databases.all()) {
      const session = new AgentSessionService(database).retrieve(sessionId);
      if (session) return { kind: 'agentDock', sessionId, appId, agent: session.agent };
    }
    const isNative = getSubChatById(sessionId) && !this.fromNative(sessionId);
    return isNative ? { kind: 'native', sessionId } : undefined;
  }

  /** Returns the conversation of a session, even from the trash. */
  identity(session: SessionReference): ExecutionIdentity | undefined {
    const { sessionId } = session;
    if (session.kind === 'desk') {
      return this.#deps.taskSessions.persistentIdentity(sessionId) ?? undefined;
    }
    if (session.kind === 'agentDock') {
      const appId = this.reference(sessionId)?.appId;
      const found = appId && this.#executions.find({ appId, appSessionId: sessionId });
      return found ? { chatId: found.chatId, subChatId: found.subChatId } : undefined;
    }
    const chatId = getSubChatById(sessionId)?.chatId;
    return chatId === undefined ? undefined : { chatId, subChatId: sessionId };
  }

  read(
    sessionId: string,
  ):
    | { readonly kind: SessionReference['kind']; readonly createdBy?: { appId: string } }
    | undefined {
    const session = this.reference(sessionId);
    if (session?.kind !== 'desk') return session && { kind: session.kind };
    return { kind: 'desk', createdBy: { appId: session.appId! } };
  }

  /** Returns null if the session has no conversation yet, or if that is in the trash. */
  readExecution(session: SessionReference): ExecutionTarget | null {
    if (session.kind === 'agentDock') {
      try {
        const target = this.#deps.conversations.getExisting(this.#requireOwnAgentSession(session));
        return this.#assertIdentity(session, target);
      } catch (error) {
        if (hasErrorCode(error, 'AGENT_CONVERSATION_NOT_FOUND')) return null;
        throw error;
      }
    }
    const identity = this.identity(session);
    const chat = identity && getSubChatById(identity.subChatId)?.chat;
    if (!chat || chat.deletedAt) return null;
    const cwd = getWorkspaceCwdByChatId(chat.id);
    return cwd ? { ...identity, cwd } : null;
  }

  hasExecution(session: SessionReference): boolean {
    return this.readExecution(session) !== null;
  }

  requireExecution(session: SessionReference): ExecutionTarget {
    const execution = this.readExecution(session);
    if (execution) return execution;
    const message = 'Native execution target is missing';
    throw new AgentCapabilityError('SESSION_NOT_FOUND', message);
  }

  /** Returns the conversation of a session. One of an application's own agent is created if it does not exist. */
  async ensureExecution(session: SessionReference): Promise<ExecutionTarget> {
    if (session.kind !== 'agentDock') return this.requireExecution(session);
    const target = await this.#deps.conversations.ensure(this.#requireOwnAgentSession(session));
    return this.#assertIdentity(session, target);
  }

  /** Returns a session that has a conversation. With `active`, it must not be archived either. */
  requireExecutionBinding(
    sessionId: string,
    { active }: { readonly active: boolean },
  ): SessionHostBinding {
    const session = this.reference(sessionId);
    if (!session) throw new AgentCapabilityError('SESSION_NOT_FOUND', 'Session not found');
    const { chatId, subChatId } = this.requireExecution(session);
    if (active && getSubChatById(subChatId)?.chat.archivedAt) {
      throw new AgentCapabilityError('SESSION_ARCHIVED', 'Native Session is archived');
    }
    return { reference: toBoundSession(session), target: { chatId, subChatId } };
  }

  findBinding(sessionId: string, mustBeActive: boolean): SessionHostBinding | undefined {
    try {
      return this.requireExecutionBinding(sessionId, { active: mustBeActive });
    } catch (error) {
      if (hasErrorCode(error, 'SESSION_NOT_FOUND', 'SESSION_ARCHIVED')) return undefined;
      throw error;
    }
  }

  /** Returns the application's session that runs in a conversation, or undefined for the user's own conversations. */
  fromNative(subChatId: string): OwnedSession | undefined {
    const task = this.#deps.taskSessions.findBySubChat(subChatId);
    if (task) return { kind: 'desk', sessionId: task.session.id, appId: task.creator.appId };
    const subChat = getSubChatById(subChatId);
    if (!subChat) return undefined;
    const { chatId, chat } = subChat;
    const binding = readAgentDockChatBinding(
      { ext: chat.ext, chatId, subChatId },
      ({ appId, sessionId: appSessionId }) => this.#executions.find({ appId, appSessionId }),
    );
    return binding?.session;
  }

  /** Returns the session that a conversation runs, whosever it is. */
  findByChat(subChatId: string): SessionReference | undefined {
    const { kind, sessionId } = this.fromNative(subChatId) ?? {};
    if (kind && sessionId !== undefined) return { kind, sessionId };
    return getSubChatById(subChatId) ? { kind: 'native', sessionId: subChatId } : undefined;
  }

  findById(
    sessionId: string,
  ): { readonly session: SessionReference; readonly subChatId: string } | undefined {
    const session = this.reference(sessionId);
    const subChatId = session && this.identity(session)?.subChatId;
    return subChatId === undefined ? undefined : { session: session!, subChatId };
  }

  /** Returns what a view works beside in a conversation of an application. */
  findSource(subChatId: string): NativeViewSource | undefined {
    const session = this.fromNative(subChatId);
    const chatId = getSubChatById(subChatId)?.chatId;
    if (!session || chatId === undefined) return undefined;
    const assertCurrent = (): void => {
      const current = this.fromNative(subChatId);
      if (current && isSameSession(current, session)) return;
      throw new AgentCapabilityError('CAPABILITY_REVOKED', 'The Host Session has changed');
    };
    return { chatId, subChatId, kind: session.kind, assertCurrent };
  }

  readonly isDeskSessionOf = (appId: string, sessionId: string): boolean =>
    this.#deps.taskSessions.creatorFor(sessionId)?.appId === appId;

  readonly isDockSessionOf = (appId: string, sessionId: string): boolean => {
    const session = this.reference(sessionId);
    return session?.kind === 'agentDock' && session.appId === appId;
  };

  #requireOwnAgentSession({ sessionId }: SessionReference) {
    const { kind, appId, agent } = this.reference(sessionId) ?? {};
    if (kind === 'agentDock' && appId !== undefined && agent) {
      return { appId, agent, appSessionId: sessionId };
    }
    throw new AgentCapabilityError('SESSION_NOT_FOUND', 'Session not found');
  }

  #assertIdentity(session: SessionReference, target: ExecutionTarget): ExecutionTarget {
    const identity = this.identity(session);
    const isSame = identity?.chatId === target.chatId && identity.subChatId === target.subChatId;
    if (isSame && target.cwd.trim() !== '') return target;
    const message = 'Session execution does not match its persisted owner';
    throw new AgentCapabilityError('CAPABILITY_REVOKED', message);
  }
}

function toBoundSession({ kind, sessionId, appId, agent }: OwnedSession): BoundSession {
  return {
    kind,
    sessionId,
    ...(appId !== undefined && { appId }),
    ...(agent && { agentSource: agent.source }),
    ...(agent?.source === 'app' && { agentId: agent.id }),
  };
}
