import type { DefaultRuntimeInteractionCoordinator } from '#main/lib/permissions/interactions/interaction-coordinator.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { taskEventBus } from '../task-event-bus.ts';
import type { AgentTurnEventStream } from './agent-turn-event-stream.ts';

interface Sources {
  turnEvents: Pick<AgentTurnEventStream, 'subscribe'>;
  interactions: Pick<DefaultRuntimeInteractionCoordinator, 'onChanged'>;
}

/** Announces on the task event bus how turns end, and which ones wait for the user. */
export function publishTaskEvents({ turnEvents, interactions }: Sources): Dispose {
  const stopTurns = turnEvents.subscribe(
    (subChatId, event) => {
      if (event.type === 'turn.completed') taskEventBus.emit('task:completed', { subChatId });
      if (event.type === 'turn.cancelled') taskEventBus.emit('task:cancelled', { subChatId });
      if (event.type === 'turn.failed') {
        taskEventBus.emit('task:failed', { subChatId, error: event.error.message });
      }
    },
    { userMessages: false },
  );
  const stopInteractions = interactions.onChanged(({ subChatId, pendingInteractions }) => {
    if (pendingInteractions.length > 0) taskEventBus.emit('task:needs-confirmation', { subChatId });
  });
  return () => {
    stopTurns();
    stopInteractions();
  };
}
