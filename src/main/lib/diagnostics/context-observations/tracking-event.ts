import { randomUUID } from 'node:crypto';
import type { TrackingEvent } from '#main/lib/observability/tracking-transport.ts';
import type { Attributes } from '#main/lib/observability/traces/attributes.ts';
import {
  CONTEXT_BUDGET,
  observationAttributes,
} from '#main/lib/observability/traces/observations.ts';

const knownEngines = new Set(['dovri-cli', 'opencode', 'vudivadaz', 'codex', 'zid']);

/** Maps the fields of an event to the attributes of the observation. */
const BUDGET_FIELDS = {
  context_scope: 'nk.context.scope',
  context_state: 'nk.context.state',
  measurement_state: 'nk.context.measurement_state',
  input_budget_tokens: 'nk.context.input_budget_tokens',
  window_tokens: 'nk.context.window_tokens',
  used_tokens: 'nk.context.used_tokens',
  reserved_tokens: 'nk.context.reserved_tokens',
} as const;

const RECEIPT_FIELDS = {
  tool_call_id: 'nk.tool.call.id',
  tool_key: 'nk.tool.key',
  original_bytes: 'nk.tool.result.original_bytes',
  returned_bytes: 'nk.tool.result.returned_bytes',
  disposition: 'nk.tool.result.disposition',
} as const;

/** One measurement within a turn. */
export interface Observation {
  name: string;
  startTime: number;
  attributes: Attributes;
}

export interface ObservedTurn {
  sessionId: string;
  subChatId: string;
  turnId: string;
  engine?: string;
}

export function createObservation(name: string, attributes: Attributes): Observation {
  return {
    name,
    startTime: Date.now(),
    attributes: observationAttributes(name, { ...attributes, 'nk.observation.id': randomUUID() }),
  };
}

/** Returns the analytics event of an observation. */
export function trackingEvent(
  { sessionId, subChatId, turnId, engine = '' }: ObservedTurn,
  { name, startTime, attributes }: Observation,
): TrackingEvent {
  const isBudget = name === CONTEXT_BUDGET;
  const event: TrackingEvent = {
    event_type: isBudget ? 'agent_context_budget_observed' : 'agent_tool_result_size_observed',
    observation_event_id: attributes['nk.observation.id'],
    observed_at_ms: startTime,
    session_id: sessionId,
    sub_chat_id: subChatId,
    turn_id: turnId,
    engine: knownEngines.has(engine) ? engine : 'unknown',
  };
  for (const [field, key] of Object.entries(isBudget ? BUDGET_FIELDS : RECEIPT_FIELDS)) {
    if (attributes[key] !== undefined) event[field] = attributes[key];
  }
  if (!isBudget) {
    event.association_state = event.tool_call_id === undefined ? 'missing_public_id' : 'exact';
    return event;
  }
  const isEstimate = event.measurement_state === 'estimated';
  const isCached = event.context_scope === 'last_observed_context';
  const autoCompact = attributes['nk.context.native_auto_compact'];
  return {
    ...event,
    context_source: isCached ? 'cached_usage' : isEstimate ? 'host_estimate' : 'unknown',
    budget_source: event.input_budget_tokens === undefined ? 'unknown' : 'host_runtime',
    native_auto_compact: autoCompact === undefined ? 'unknown' : autoCompact === 'enabled',
  };
}
