import type { DisposableStore } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import type { MessageDelivery } from '../environment/turn-prepare.ts';
import type { ExecutionLease } from '../turns/execution-options.ts';
import type { RunningTurn } from '../turns/running-turn.ts';
import type { EngineTurnListener } from '../turns/turn-engine.ts';
import type { EngineSessions } from './engine-sessions.ts';
import { buildSafeModelExecutionRouteLogContext } from './safe-log-contexts.ts';
import type { TurnAnswer } from './turn-answer.ts';
import type { Question } from './turn-question.ts';

/** One run of a turn. A control turn and a passive turn have no question. */
export interface Execution {
  turn: RunningTurn;
  answer: TurnAnswer;
  question?: Question;
  /** Released in reverse order when the turn ends. */
  resources: DisposableStore;
}

export function holdLease({ turn, resources }: Execution, lease: ExecutionLease): void {
  const stop = (): void => turn.stop({ taskStatus: 'cancelled' });
  resources.add(() => {
    lease.signal.removeEventListener('abort', stop);
    return lease.release();
  });
  lease.assertActive();
  lease.signal.throwIfAborted();
  lease.signal.addEventListener('abort', stop, { once: true });
}

export async function releaseResources({ resources, answer }: Execution): Promise<void> {
  try {
    await resources.dispose();
  } catch (error) {
    answer.log.warn('Failed to release the resources of a turn', { error: errorMessage(error) });
  }
}

export function listenerOf(
  { turn, answer }: Execution,
  deliveries: readonly MessageDelivery[] = [],
): EngineTurnListener {
  const { hostTurnId } = turn;
  return {
    hostTurnId,
    onRetry(retry) {
      turn.lastRetry = retry;
      answer.stream.broadcastStreamRetry(retry);
    },
    onContextRetry() {
      const { trace } = answer;
      trace.attempt = 'compaction-retry';
      trace.launchKind = 'create';
      trace.submittedAt = Date.now();
      trace.firstEventAt = undefined;
      for (const delivery of deliveries) delivery.onSessionReplaced?.();
    },
  };
}

/** Notes which engine and model answer, for the log, the traces and the debug records. */
export function noteSession(
  { turn, answer }: Execution,
  { session, route }: Awaited<ReturnType<EngineSessions['open']>>,
): void {
  answer.trace.harness = route.harness;
  answer.trace.modelKey = route.modeKey;
  answer.trace.launchKind = session.launchKind;
  answer.log.info(
    'Model route resolved',
    buildSafeModelExecutionRouteLogContext({
      chatId: turn.chatId,
      subChatId: turn.subChatId,
      turnId: turn.hostTurnId,
      sessionId: session.sessionId,
      route,
      hadPersistedExecutionRoute: Date.parse(route.resolvedAt) < turn.startedAt.getTime(),
    }),
  );
  answer.debug.updateTurnContext(turn.subChatId, {
    traceId: turn.assistantMessageId,
    sessionId: session.sessionId,
    modelId: route.modeKey,
    harness: route.harness,
    engineId: route.harness === 'dovri-cli' ? undefined : route.harness,
    apiProtocol: route.apiProtocol,
    catalogVersion: route.catalogVersion,
  });
}
