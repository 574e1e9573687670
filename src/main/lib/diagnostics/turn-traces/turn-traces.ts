import type { ChatSessions } from '#main/lib/chat-sessions/create-chat-sessions.ts';
import { buildTurnInputOperations } from '#main/lib/chat-sessions/turns/input-latency.ts';
import type { RunningTurn } from '#main/lib/chat-sessions/turns/running-turn.ts';
import type { LazyOtlpAgentTraceProvider } from '#main/lib/observability/traces/agent-trace-service.ts';
import { turnOutcomeAttributes } from '#main/lib/observability/traces/outcomes.ts';
import type {
  AgentTurnTrace,
  TurnOperation,
} from '#main/lib/observability/traces/trace-runtime.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import type { EngineFailure } from '#shared/messages/engine-failure.ts';
import type { SessionEvent, SessionEventOf } from '#shared/messages/session-events.ts';

interface TracedTurn {
  trace: AgentTurnTrace;
  /** The tool calls and compactions that have begun, by their ids. */
  running: Map<string, Omit<TurnOperation, 'result'>>;
  apiError?: SessionEventOf<'api-error'>;
}

interface Deps {
  extensions: Pick<ChatSessions['extensions'], 'scopes' | 'consumers'>;
  inputLatency: ChatSessions['inputLatency'];
  service: Pick<LazyOtlpAgentTraceProvider, 'openTurn'>;
}

/** Traces every turn, its tools and its compactions, until disposed. */
export function traceTurns({ extensions, inputLatency, service }: Deps): Dispose {
  const traced = new WeakMap<RunningTurn, TracedTurn>();
  const registrations = [
    extensions.scopes.register(async (turn) => {
      const { subChatId, hostTurnId: turnId } = turn;
      const trace = await service.openTurn({
        conversationId: subChatId,
        turnId,
        runtimeScopeId: subChatId,
        // The route is resolved later.
        get harnessName() {
          return turn.route?.harness;
        },
      });
      if (!trace) return () => {};
      const { traceId, traceparent } = trace;
      // The user's opinion of the answer joins the trace later.
      turn.emit?.({ type: 'message-metadata', messageMetadata: { traceId, traceparent } });
      trace.record({ name: 'agent.turn.start', result: 'succeeded' });
      const entry: TracedTurn = { trace, running: new Map() };
      traced.set(turn, entry);
      recordInputs(turn.inputIds, turn, trace, inputLatency);
      const startedWith = new Set(turn.inputIds);
      return () => {
        const steered = [...turn.inputIds].filter((inputId) => !startedWith.has(inputId));
        recordInputs(steered, turn, trace, inputLatency);
        endTrace(turn, entry);
      };
    }),
    extensions.consumers.register({
      onEvent(turn, event) {
        const entry = traced.get(turn);
        if (entry) follow(entry, event);
      },
    }),
  ];
  return () => disposeAll(registrations);
}

function recordInputs(
  inputIds: Iterable<string>,
  { subChatId, hostTurnId }: RunningTurn,
  trace: AgentTurnTrace,
  inputLatency: Deps['inputLatency'],
): void {
  for (const inputId of inputIds) {
    const note = inputLatency.find(inputId);
    if (!note) continue;
    const ids = { sessionId: subChatId, turnId: hostTurnId };
    const end = { state: 'consumed', atMs: note.dispatchedAtMs ?? Date.now() };
    for (const operation of buildTurnInputOperations(note, ids, end)) trace.record(operation);
  }
}

function follow(entry: TracedTurn, event: SessionEvent): void {
  if (event.type === 'tool-input-available') {
    const { toolCallId, toolName } = event;
    const attributes = { 'nk.tool.key': toolName, 'nk.tool.call.id': toolCallId };
    begin(entry, toolCallId, { name: 'agent.tool', attributes });
  } else if (event.type === 'tool-output-available') {
    end(entry, event.toolCallId, 'succeeded');
  } else if (event.type === 'tool-output-error') {
    end(entry, event.toolCallId, 'failed');
  } else if (event.type === 'system-Compact' && event.state === 'input-streaming') {
    begin(entry, event.toolCallId, { name: 'agent.compaction' });
  } else if (event.type === 'context-compaction-updated') {
    const { compactionId, status } = event;
    if (status === 'in-progress') begin(entry, compactionId, { name: 'agent.compaction' });
    else end(entry, compactionId, status === 'completed' ? 'succeeded' : status);
  } else if (event.type === 'api-error') {
    entry.apiError ??= event;
  }
}

function begin(
  { running }: TracedTurn,
  id: string,
  operation: Pick<TurnOperation, 'name' | 'attributes'>,
): void {
  // Engines may announce the input of a call more than once.
  if (!running.has(id)) running.set(id, { ...operation, startedAtMs: Date.now() });
}

function end({ trace, running }: TracedTurn, id: string, result: TurnOperation['result']): void {
  const operation = running.get(id);
  running.delete(id);
  if (operation) trace.record({ ...operation, endedAtMs: Date.now(), result });
}

function endTrace(turn: RunningTurn, entry: TracedTurn): void {
  for (const id of entry.running.keys()) end(entry, id, 'cancelled');
  const { finalStatus, route } = turn;
  const isSettled = finalStatus === 'completed' || finalStatus === 'failed';
  const outcome = isSettled ? finalStatus : 'cancelled';
  entry.trace.end({
    outcome,
    attributes: {
      ...(outcome === 'failed'
        ? turnOutcomeAttributes({ outcome, failure: describeFailure(entry.apiError) })
        : turnOutcomeAttributes({ outcome })),
      ...(route && { 'nk.harness.name': route.harness, 'gen_ai.request.model': route.modelId }),
    },
  });
}

function describeFailure(
  error: TracedTurn['apiError'],
): Pick<EngineFailure, 'kind' | 'reason' | 'phase' | 'source'> {
  return {
    kind: error?.failureKind ?? 'unknown',
    reason: error?.failureReason as EngineFailure['reason'],
    phase: 'turn',
    source: error?.failureSource,
  };
}
