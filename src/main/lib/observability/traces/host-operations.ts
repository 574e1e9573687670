import { agentTraceAttributes, type Attributes, RESERVED_ATTRIBUTES } from './attributes.ts';
import { observationAttributes } from './observations.ts';

/** A step of a turn that the main process performs, such as "agent.input" or "agent.compaction". */
export interface HostOperationRecord {
  name: string;
  sessionId: string;
  turnId: string;
  startedAtMs?: number;
  endedAtMs?: number;
  result: 'succeeded' | 'failed' | 'timed_out' | 'cancelled' | 'denied' | 'unknown';
  /** Keys begin with "nk." or "gen_ai.". Values never contain conversation text. */
  attributes?: Readonly<Record<string, unknown>>;
}

export interface HostOperationSpan {
  attributes: Attributes;
  events: readonly [];
  startTime: number;
  endTime: number;
  /** The OpenTelemetry status code: 0 unset, 1 ok, 2 error. */
  status: { code: 0 | 1 | 2 };
}

export function buildHostOperationSpan(operation: HostOperationRecord): HostOperationSpan {
  const { name, sessionId, turnId, result, attributes = {} } = operation;
  const startTime = operation.startedAtMs ?? operation.endedAtMs ?? Date.now();
  const brought = Object.entries(agentTraceAttributes(attributes, name));
  const own = {
    ...Object.fromEntries(brought.filter(([key]) => !RESERVED_ATTRIBUTES.has(key))),
    'nk.telemetry.schema.version': 2,
    'nk.metrics.version': 1,
    'nk.telemetry.source': 'desktop',
    'nk.telemetry.node.kind': name === 'agent.turn.end' ? 'lifecycle' : 'host_operation',
    'gen_ai.conversation.id': sessionId,
    'nk.session.id': sessionId,
    'nk.turn.id': turnId,
    'nk.execution.result': result,
  };
  return {
    attributes: { ...agentTraceAttributes(own, name), ...observationAttributes(name, attributes) },
    events: [],
    startTime,
    endTime: Math.max(startTime, operation.endedAtMs ?? startTime),
    status: { code: statusCode(result) },
  };
}

function statusCode(result: HostOperationRecord['result']): 0 | 1 | 2 {
  if (result === 'failed' || result === 'timed_out') return 2;
  return result === 'succeeded' ? 1 : 0;
}
