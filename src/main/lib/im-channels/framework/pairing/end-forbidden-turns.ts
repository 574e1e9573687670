import type { ChatSessions } from '#main/lib/chat-sessions/create-chat-sessions.ts';
import { startedByChatId, startedForGuest } from '#main/lib/data/chats/core/chat-fields.ts';
import { getChatRow, isInChatApp } from '#main/lib/data/chats/read-chats.ts';
import type { TurnInputRepository } from '#main/lib/data/turn-inputs/turn-input-repository.ts';
import { findChatIdOfSubChat } from '#main/lib/data/workspaces/chat-directories.ts';
import type { ShellExecutionService } from '#main/lib/host-tools/shell/service/shell-execution-service.ts';
import type { TurnInputSource } from '#shared/turn-inputs.ts';
import { readSender } from '../sessions/caller-context.ts';
import type { PairingManager } from './pairing-manager.ts';

interface Deps {
  inputs: Pick<TurnInputRepository, 'getQueueCounts'>;
  shells: Pick<ShellExecutionService, 'listSessions' | 'cancelSession'>;
}

/**
 * Stops the turns of chat platforms in those chats whose conversation may no longer write to the agent, with the tasks and
 * commands that they have started, and removes the messages that wait there. What the user has asked for in the window goes
 * on.
 */
export async function endForbiddenTurns(
  mayWrite: (chatId: string) => boolean,
  { sessions, queue }: Pick<ChatSessions, 'sessions' | 'queue'>,
  { inputs, shells }: Deps,
): Promise<void> {
  const waiting = inputs.getQueueCounts().map(({ subChatId }) => subChatId);
  const active = [...sessions.getRunningTaskIds(), ...waiting, ...shells.listSessions()];
  for (const subChatId of new Set(active)) {
    const chatId = findChatIdOfSubChat(subChatId);
    if (chatId === undefined) continue;
    const origin = findOrigin(chatId);
    if (mayWrite(origin)) continue;
    const isStarted = origin !== chatId;
    const isTheirs = (source: TurnInputSource): boolean =>
      source === 'im' || (isStarted && source === 'mcp');
    for (const { id, source } of queue.getQueueState(subChatId).items) {
      if (isTheirs(source)) await queue.removeQueuedMessage(subChatId, id);
    }
    const { source = 'im' } = sessions.getRunningTurn(subChatId) ?? {};
    if (!isTheirs(source)) continue;
    sessions.cancel(subChatId, 'system');
    // In a task that the user has opened to the conversation, the commands can be theirs.
    if (isStarted || isInChatApp(subChatId)) shells.cancelSession(subChatId, 'Conversation closed');
  }
}

/** Returns the chat in which a guest has asked for the work of the given one. */
function findOrigin(chatId: string): string {
  const chat = getChatRow(chatId);
  const starter = startedForGuest.read(chat) ? startedByChatId.read(chat) : undefined;
  return starter === undefined ? chatId : findOrigin(starter);
}

/**
 * Stops the turns that run with the owner's rights for an account that is no longer the owner's. Messages that wait get
 * their rights when they are started.
 */
export function endFormerOwnersTurns(
  isOwner: PairingManager['isOwner'],
  { sessions }: Pick<ChatSessions, 'sessions'>,
): void {
  for (const subChatId of sessions.getRunningTaskIds()) {
    const { source, policy, callerContext } = sessions.getRunningTurn(subChatId) ?? {};
    const sender = source === 'im' ? readSender(callerContext) : undefined;
    if (sender && policy?.requester === 'owner' && !isOwner(sender)) {
      sessions.cancel(subChatId, 'system');
    }
  }
}
