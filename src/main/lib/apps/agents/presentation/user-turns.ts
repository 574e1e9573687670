import type { ChatSessions } from '#main/lib/chat-sessions/create-chat-sessions.ts';
import { messagePartsToAgentResponseInput } from '#main/lib/chat-sessions/agent-input/response-input.ts';
import type { AgentTurnEventStream } from '#main/lib/chat-sessions/turn-events/agent-turn-event-stream.ts';
import type { RunningTurn } from '#main/lib/chat-sessions/turns/running-turn.ts';
import type { AgentExecutionConversations } from '#main/lib/data/chats/agent-conversations/execution-conversations.ts';
import { agentExecutionOwner } from '#main/lib/data/chats/core/chat-fields.ts';
import { onManagedConversationChanged } from '#main/lib/data/chats/core/conversation-changes.ts';
import { getSubChatById } from '#main/lib/data/chats/read-chats.ts';
import { getMessageById } from '#main/lib/data/messages/message-lookups.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { createInstalledOwnerId } from '../../constants.ts';
import type { AppAgentDatabaseManager } from '../database/database-manager.ts';
import type { AgentBinding } from '../response-model.ts';
import type { AgentResponseService } from '../responses/response-service.ts';
import type { SessionCreationRepository } from '../sessions/own-agent/session-store.ts';

interface Deps {
  readonly turnEvents: Pick<AgentTurnEventStream, 'subscribe'>;
  readonly chats: { readonly sessions: Pick<ChatSessions['sessions'], 'getRunningTurn'> };
  readonly isInstalled: (appId: string) => boolean;
  /** Runs the work as the identity that owns the conversations. */
  readonly runAsOwner: (work: () => void | Promise<void>) => void;
  readonly openAgents: () => {
    readonly databases: Pick<AppAgentDatabaseManager, 'find'>;
    readonly sessions: Pick<SessionCreationRepository, 'requireSession'>;
    readonly conversations: Pick<AgentExecutionConversations, 'getExisting'>;
    readonly responses: Pick<AgentResponseService, 'followUser' | 'forgetConversation'>;
    readonly principal: AgentBinding['principal'];
  };
}

/**
 * Lets applications read what the user asks in the conversations of their agents, and the answers, until the user deletes
 * the conversation.
 */
export function recordUserTurns(deps: Deps): Dispose {
  const { turnEvents, chats, isInstalled, runAsOwner, openAgents } = deps;
  const record = (turn: RunningTurn, messageId: string): void => {
    const { subChatId } = turn;
    const session = readSession(getSubChatById(subChatId)?.chat);
    // Without the application, nobody reads the answer.
    if (!session || !isInstalled(session.appId)) return;
    const { sessions, conversations, responses, principal } = openAgents();
    const { appId, appSessionId } = session;
    const { agent } = sessions.requireSession(session);
    const runtimeInstanceId = createInstalledOwnerId(appId);
    const binding = { appId, runtimeInstanceId, generation: 0, principal };
    const scope = agent.source === 'app' && { scope: binding };
    const parts = getMessageById(subChatId, messageId)?.parts ?? [];
    responses.followUser(
      { binding, agent: { ...agent, ...scope }, appSessionId },
      {
        turn,
        cwd: conversations.getExisting({ ...session, agent }).cwd,
        messageId,
        input: messagePartsToAgentResponseInput(parts as never),
      },
    );
  };
  const disposals = [
    turnEvents.subscribe((subChatId, event) => {
      const turn = event.type === 'user.message' && chats.sessions.getRunningTurn(subChatId);
      if (turn && turn.ownerRunId === undefined) runAsOwner(() => record(turn, event.messageId));
    }),
    onManagedConversationChanged((_chatId, _type, _subChatId, target) => {
      const session = target?.isPermanent && readSession({ ext: target.metadata });
      if (!session) return;
      runAsOwner(async () => {
        const { databases, responses } = openAgents();
        if (databases.find(session.appId)) await responses.forgetConversation(session);
      });
    }),
  ];
  return () => disposeAll(disposals);
}

function readSession(
  chat: Parameters<typeof agentExecutionOwner.read>[0],
): { readonly appId: string; readonly appSessionId: string } | undefined {
  const { appId, appSessionId } = agentExecutionOwner.read(chat) ?? {};
  const isSession = typeof appId === 'string' && typeof appSessionId === 'string';
  return isSession ? { appId, appSessionId } : undefined;
}
