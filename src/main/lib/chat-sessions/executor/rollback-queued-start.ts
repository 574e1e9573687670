import { getMessageSequenceEntries } from '#main/lib/data/messages/message-lookups.ts';
import type { TurnInputParams } from '#main/lib/data/turn-inputs/turn-input.ts';
import type { ChatWindowBroadcast } from '../fan-out/window-broadcast.ts';
import { sessionMessageProjectorService } from '../projection/projector-service.ts';
import { taskEventBus } from '../task-event-bus.ts';
import type { AgentTurnEventStream } from '../turn-events/agent-turn-event-stream.ts';
import type { RunningTurn } from '../turns/running-turn.ts';

interface Deps {
  events: Pick<AgentTurnEventStream, 'currentTurnId' | 'cancel'>;
  windows: Pick<ChatWindowBroadcast, 'broadcastChatMessagesInvalidated'>;
}

/**
 * Removes the messages of a turn that has to return to the durable queue. With `force`, the truncation is
 * announced even if neither message was stored.
 */
export function rollbackQueuedStartProjection(
  { chatId, subChatId, userMessageId, turnInputId }: TurnInputParams,
  turn: Pick<RunningTurn, 'hostTurnId' | 'assistantMessageId'>,
  { events, windows }: Deps,
  force = false,
): void {
  if (turnInputId === undefined) return;
  const { assistantMessageId } = turn;
  const deletions = [
    sessionMessageProjectorService.deleteUserMessage({ subChatId, userMessageId }),
    sessionMessageProjectorService.deleteAssistantMessage({ subChatId, assistantMessageId }),
  ];
  if (events.currentTurnId(subChatId) === turn.hostTurnId) events.cancel(subChatId);
  if (force || deletions.includes(true)) {
    const truncatedAfterSequence = getMessageSequenceEntries(subChatId).at(-1)?.sequence ?? -1;
    taskEventBus.emit('chat:history-truncated', { chatId, subChatId, truncatedAfterSequence });
  }
  windows.broadcastChatMessagesInvalidated({ subChatIds: [subChatId], reason: 'rollback' });
}
