import { IS_LOCAL_IDENTITY_IM_ENABLED, IS_LOCAL_IDENTITY_PHASE1A } from '#shared/identity-phase.ts';
import type { TurnConsumer } from './turn-extensions.ts';
import type { AgentTurnEventStream } from '../turn-events/agent-turn-event-stream.ts';

/** Returns the consumer that feeds the messages and session events of every turn into the event stream. */
export function createTurnEventFeed(
  events: AgentTurnEventStream,
  areChannelsEnabled = !IS_LOCAL_IDENTITY_PHASE1A || IS_LOCAL_IDENTITY_IM_ENABLED,
): TurnConsumer {
  return {
    onSegmentStart({ subChatId, assistantMessageId }, userMessages) {
      // Only messaging channels need to know the messages of a turn.
      if (!areChannelsEnabled) return;
      events.observeAssistantMessage(subChatId, assistantMessageId);
      if (!events.hasUserMessageSubscribers()) return;
      for (const message of userMessages) events.observeUserMessage(subChatId, message);
    },
    onEvent: ({ subChatId }, event) => events.observeSessionEvent(subChatId, event),
  };
}
