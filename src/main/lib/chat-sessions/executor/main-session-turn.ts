import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { MainSessionRuntimes } from '#main/lib/agent-engines/main-session/main-session-runtimes.ts';
import type { QueryRuntime } from '#main/lib/agent-engines/main-session/query-runtime.ts';
import type {
  RuntimeTurn,
  TurnListener,
} from '#main/lib/agent-engines/main-session/runtime-turn.ts';
import { AgentRuntimeExitedError } from '#main/lib/agent-engines/main-session/runtime-errors.ts';
import { registerMainSessionTransportTurn } from '#main/lib/agent-engines/main-session/transport-turn.ts';
import type { SdkMessage } from '#shared/model-api/sdk-messages.ts';
import type { ApiErrorOptions } from '../sdk-events/api-error-projection.ts';
import { SdkMessageToSessionEventAdapter } from '../sdk-events/sdk-message-adapter.ts';
import type {
  EngineOutput,
  EngineSteering,
  EngineTurn,
  EngineTurnListener,
} from '../turns/turn-engine.ts';
import { extractTaskMetricsUsage } from '../turns/turn-metrics.ts';

interface Deps {
  runtimes: MainSessionRuntimes;
  apiErrors: ApiErrorOptions;
  onMessage: (message: SdkMessage) => void;
}

export function toRuntimeListener({ hostTurnId, onRetry }: EngineTurnListener): TurnListener {
  return {
    hostTurnId,
    onModelRetry: ({ failure, ...retry }) =>
      onRetry({ ...retry, phase: 'model_request', errorCategory: failure.kind }),
  };
}

/** Presents a turn of the in-process runtime as an `EngineTurn`. */
export function createMainSessionTurn(
  runtime: QueryRuntime,
  turn: RuntimeTurn,
  deps: Deps,
): EngineTurn {
  const { runtimes } = deps;
  const ended = new AbortController();
  registerMainSessionTransportTurn({
    runtimeScopeId: runtime.subChatId,
    turnId: turn.hostTurnId,
    headers: {},
    signal: ended.signal,
  });
  return {
    output: readOutput(runtime, turn, deps),
    steering: createSteering(runtime, turn, runtimes),
    stop: async () => turn.resultReceived || terminate(runtime, runtimes),
    close: () => {
      ended.abort();
      runtime.completeTurn(turn);
    },
    contextUsage: {
      getRuntimeScope: () => runtimes.getMainSessionRuntimeScope(runtime.subChatId),
      read: () => runtimes.getMainSessionContextUsage(runtime.subChatId),
    },
  };
}

async function* readOutput(
  runtime: QueryRuntime,
  turn: RuntimeTurn,
  { apiErrors, onMessage }: Deps,
): AsyncGenerator<EngineOutput> {
  const adapter = new SdkMessageToSessionEventAdapter({
    ...apiErrors,
    compactionOutcomesV2: true,
    providerFailureEnabled: true,
    emitSdkMessageUuid: true,
  });
  // A runtime that closes mid-turn ends the output just as a stop does, but the answer has been cut off.
  const assertNotCutOff = (): void => {
    if (runtime.isClosed && !turn.isInterrupted) throw new AgentRuntimeExitedError();
  };
  try {
    for await (const message of turn.output) {
      onMessage(message);
      if (message.type === 'result') {
        if (message.terminal_reason === 'interrupted') assertNotCutOff();
        yield { type: 'usage', usage: extractTaskMetricsUsage(message) };
      }
      yield message.type === 'command_lifecycle'
        ? { type: 'steer-boundary', messageId: message.command_uuid }
        : { type: 'events', events: adapter.convert(message) };
    }
    if (!turn.resultReceived) assertNotCutOff();
  } catch (error) {
    const outcome = turn.isInterrupted ? 'cancelled' : 'failed';
    yield { type: 'events', events: adapter.settleInterruptedCompaction(outcome) };
    throw error;
  }
  if (!turn.resultReceived) yield { type: 'events', events: adapter.finish() };
}

function createSteering(
  runtime: QueryRuntime,
  { hostTurnId, output }: RuntimeTurn,
  runtimes: MainSessionRuntimes,
): EngineSteering {
  const { subChatId } = runtime;
  return {
    session: { sessionId: runtime.sessionId, cwd: runtime.cwd },
    getSkillNames: () => runtime.skillNames,
    getPluginNames: () => runtime.pluginNames,
    addDirectories: (directories) => runtimes.addMainSessionDirectories(subChatId, directories),
    send: (message, outcome) =>
      runtimes.steerMainSessionTurn(subChatId, hostTurnId, message, {
        ...outcome,
        onDispatched: () => {
          outcome.onDispatched?.();
          // The boundary goes through the output queue, because earlier messages may still be unread.
          if (output.isClosed || !message.uuid) return;
          output.push({ type: 'command_lifecycle', command_uuid: message.uuid, state: 'started' });
        },
      }),
  };
}

async function terminate(
  { subChatId, identityScope }: QueryRuntime,
  runtimes: MainSessionRuntimes,
): Promise<boolean> {
  try {
    return await runWithChatIdentityScope(identityScope, () =>
      runtimes.terminateMainSessionTurn(subChatId),
    );
  } catch {
    // The user has signed out. Closing the runtime needs no identity.
    return (await runtimes.closeMainSessionQueryRuntime(subChatId, 'identity-switch')) === 'closed';
  }
}
