import type { ChatSessions } from '#main/lib/chat-sessions/create-chat-sessions.ts';
import type { TurnInputRepository } from '#main/lib/data/turn-inputs/turn-input-repository.ts';
import { findChatIdOfSubChat } from '#main/lib/data/workspaces/chat-directories.ts';
import { readSender } from '../sessions/caller-context.ts';
import type { PairingManager } from './pairing-manager.ts';

/**
 * Stops the turns of chat platforms in those chats whose conversation may no longer write to the agent, and removes the
 * messages that wait there. What the user has asked for in the window goes on.
 */
export async function endForbiddenTurns(
  mayWrite: (chatId: string) => boolean,
  { sessions, queue }: Pick<ChatSessions, 'sessions' | 'queue'>,
  inputs: Pick<TurnInputRepository, 'getQueueCounts'>,
): Promise<void> {
  const waiting = inputs.getQueueCounts().map(({ subChatId }) => subChatId);
  for (const subChatId of new Set([...sessions.getRunningTaskIds(), ...waiting])) {
    const chatId = findChatIdOfSubChat(subChatId);
    if (chatId === undefined || mayWrite(chatId)) continue;
    for (const { id, source } of queue.getQueueState(subChatId).items) {
      if (source === 'im') await queue.removeQueuedMessage(subChatId, id);
    }
    if (sessions.getRunningTurn(subChatId)?.source === 'im') sessions.cancel(subChatId, 'system');
  }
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
