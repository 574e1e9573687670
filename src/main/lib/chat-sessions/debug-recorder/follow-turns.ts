import type { Dispose } from '#shared/async/disposable.ts';
import type { AgentTurnEventStream } from '../turn-events/agent-turn-event-stream.ts';
import type { AgentLoopDebugObserver } from './observer.ts';

/** Starts and finishes a debug run with each turn, however the turn ends. */
export function followTurns(events: AgentTurnEventStream, debug: AgentLoopDebugObserver): Dispose {
  return events.subscribe(
    (subChatId, { type, turnId }) => {
      if (type === 'turn.started') debug.startTurn(subChatId, turnId);
      else if (type === 'turn.completed') debug.finishTurn(subChatId, 'completed');
      else if (type === 'turn.failed') debug.finishTurn(subChatId, 'failed');
      else if (type === 'turn.cancelled') debug.finishTurn(subChatId, 'cancelled');
    },
    { userMessages: false },
  );
}
