import type { TurnConsumer } from './turn-extensions.ts';
import type { AgentTurnEventStream } from '../turn-events/agent-turn-event-stream.ts';

/** Returns the consumer that feeds the messages and session events of every turn into the event stream. */
export function createTurnEventFeed(events: AgentTurnEventStream): TurnConsumer {
  return {
    onSegmentStart({ subChatId, assistantMessageId }, userMessages) {
      events.observeAssistantMessage(subChatId, assistantMessageId);
      if (!events.hasUserMessageSubscribers()) return;
      for (const message of userMessages) events.observeUserMessage(subChatId, message);
    },
    onEvent: ({ subChatId }, event) => events.observeSessionEvent(subChatId, event),
  };
}
