import type { RequestedWork } from '#main/lib/agent-engines/main-session/detached-tasks.ts';
import type { ChatSessions } from '#main/lib/chat-sessions/create-chat-sessions.ts';
import { startedByChatId, startedForGuest } from '#main/lib/data/chats/core/chat-fields.ts';
import { getChatRow, getSubChatById } from '#main/lib/data/chats/read-chats.ts';
import { getMessageMetadataBySubChat } from '#main/lib/data/messages/message-lookups.ts';
import type { TurnInputRepository } from '#main/lib/data/turn-inputs/turn-input-repository.ts';
import { findChatIdOfSubChat } from '#main/lib/data/workspaces/chat-directories.ts';
import { findChatAccount } from '#main/lib/task-tools/delegation.ts';
import type { TurnInputSource } from '#shared/turn-inputs.ts';
import { readSender } from '../sessions/caller-context.ts';
import type { PairingManager } from './pairing-manager.ts';

/**
 * Stops the turns of chat platforms in those chats whose conversation may no longer write to the agent, with the tasks and
 * commands that they have started, and removes the messages that wait there. What the user has asked for goes on.
 */
export async function endForbiddenTurns(
  mayWrite: (chatId: string) => boolean,
  { sessions, queue, engines }: Pick<ChatSessions, 'sessions' | 'queue' | 'engines'>,
  inputs: Pick<TurnInputRepository, 'getQueueCounts'>,
): Promise<void> {
  const isClosed = (subChatId: string): boolean => {
    const chatId = findChatIdOfSubChat(subChatId);
    return chatId !== undefined && !mayWrite(findOrigin(chatId));
  };
  const waiting = inputs.getQueueCounts().map(({ subChatId }) => subChatId);
  for (const subChatId of new Set([...sessions.getRunningTaskIds(), ...waiting])) {
    if (!isClosed(subChatId)) continue;
    // An agent writes to the tasks that it has started.
    const isStarted = startedForGuest.read(getSubChatById(subChatId)?.chat) === true;
    const isTheirs = (source: TurnInputSource | undefined): boolean =>
      source === 'im' || (isStarted && source === 'mcp');
    for (const { id, source } of queue.getQueueState(subChatId).items) {
      if (isTheirs(source)) await queue.removeQueuedMessage(subChatId, id);
    }
    if (isTheirs(sessions.getRunningTurn(subChatId)?.source)) sessions.cancel(subChatId, 'system');
  }
  await engines.releaseFor(
    (work) => isClosed(work.subChatId) && (work.requester === 'guest' || isOwnersFromChannel(work)),
  );
}

/** Returns the chat in which a guest has asked for the work of the given one. */
function findOrigin(chatId: string): string {
  const chat = getChatRow(chatId);
  const starter = startedForGuest.read(chat) ? startedByChatId.read(chat) : undefined;
  return starter === undefined ? chatId : findOrigin(starter);
}

/**
 * Stops the turns that run with the owner's rights for an account that is no longer the owner's, with the commands that it has
 * started. Messages that wait get their rights when they are started.
 */
export async function endFormerOwnersTurns(
  channelId: string,
  isOwner: PairingManager['isOwner'],
  { sessions, engines }: Pick<ChatSessions, 'sessions' | 'engines'>,
): Promise<void> {
  for (const subChatId of sessions.getRunningTaskIds()) {
    const { policy, callerContext } = sessions.getRunningTurn(subChatId) ?? {};
    const sender = readSender(findChatAccount(callerContext));
    if (sender && policy?.requester === 'owner' && !isOwner(sender)) {
      sessions.cancel(subChatId, 'system');
    }
  }
  // The end of a command would start a turn with the same rights, whose answer goes to that account.
  await engines.releaseFor((work) => isOwnersFromChannel(work, channelId));
}

/**
 * Returns whether the owner may have asked for the work on a chat platform, because they have written there. Nobody knows from
 * which of their accounts it came.
 */
function isOwnersFromChannel({ subChatId, requester }: RequestedWork, channelId?: string): boolean {
  return (
    requester === 'owner' &&
    getMessageMetadataBySubChat(subChatId).some(
      (message) =>
        message.isOwner === true && message.channelId === (channelId ?? message.channelId),
    )
  );
}
