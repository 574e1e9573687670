import * as z from 'zod';
import { hasExactKeys, isSafeInteger, validateJson, type ValidationResult } from './json-data.ts';
import { parseOptions } from './options.ts';
import { isNonce } from './protocol.ts';

/** Identifies the form of the events below. Both ends name the forms that they support. */
export const AGENT_EVENT_FORMAT = { type: 'nuvikwork/agent-event', version: '1' } as const;
export type AgentEventFormat = { type: string; version: string };

export const MAX_EVENTS_PER_MESSAGE = 16;
export const MAX_AGENT_EVENT_MESSAGE_BYTES = 2 ** 20;

/** Why an observation of agent events ended. */
export const AGENT_EVENT_ERROR_CODES = [
  'PROTOCOL_ERROR',
  'SOURCE_UNAVAILABLE',
  'EVENT_TOO_LARGE',
  'DELIVERY_OVERFLOW',
  'CAPABILITY_UNSUPPORTED',
  'FORMAT_UNSUPPORTED',
] as const;
export type AgentEventErrorCode = (typeof AGENT_EVENT_ERROR_CODES)[number];
export interface AgentEventEnd {
  code: AgentEventErrorCode;
}

const record = z.record(z.string(), z.unknown());
const sequenceNumber = z.int().nonnegative();
const nullableText = z.string().nullable();
const sessionId = z.string();

const agentEventSchema = z.union([
  z.strictObject({
    type: z.literal('content_blocked'),
    session_id: sessionId,
    reason: z.string().optional(),
  }),
  z.strictObject({
    type: z.literal('event_superseded'),
    session_id: sessionId,
    eventIds: z.array(z.string().min(1)),
  }),
  z.strictObject({
    id: z.string(),
    created_at: z.string(),
    eventId: z.string(),
    method: nullableText,
    sub_type: nullableText,
    turn_id: nullableText,
    atom_id: nullableText,
    turnId: z.string().optional(),
    atomId: z.string().optional(),
    targetEventId: z.string().optional(),
    session_id: sessionId,
    type: z.enum(['method', 'result', 'error']).optional(),
    /** The JSON-RPC message that the event came from. */
    raw: record,
    meta: record.nullable(),
    seq_id: sequenceNumber,
    seq_ids: z.array(sequenceNumber),
    source: z.literal('ws_live'),
    isAssembled: z.boolean(),
    update: record.optional(),
    result: record.optional(),
    error: z
      .strictObject({ code: z.int(), message: z.string(), data: z.unknown().optional() })
      .optional(),
    seqId: sequenceNumber,
    seqIds: z.array(sequenceNumber),
    createdAtMs: z.number().optional(),
  }),
]);

export type AgentEvent = z.infer<typeof agentEventSchema>;

const envelopeSchema = z.strictObject({
  format: z.strictObject({
    type: z.literal(AGENT_EVENT_FORMAT.type),
    version: z.literal(AGENT_EVENT_FORMAT.version),
  }),
  source: z.enum(['web', 'desktop']),
  sourceVersion: z.literal(1),
  /** The event's position in its subscription, from 1 and without gaps. */
  sequenceNumber: z.int().min(1),
  event: agentEventSchema,
});

/** An agent event on its way to an application document. */
export type AgentEventEnvelope = z.infer<typeof envelopeSchema>;

export interface AgentEventsParams {
  events: AgentEventEnvelope[];
}
export interface AgentEventsV2Params extends AgentEventsParams {
  subscriptionId: string;
}
export interface AgentEventErrorParams {
  reason: AgentEventEnd;
}
export interface AgentEventV2ErrorParams extends AgentEventErrorParams {
  subscriptionId: string;
}

/** Starts or stops a subscription. The answer repeats it. */
export interface AgentEventDemand {
  revision: number;
  subscriptionId: string;
  active: boolean;
}

const invalid = { valid: false } as const;

export function isSourceAgentEventFormat(value: unknown): value is AgentEventFormat {
  return envelopeSchema.shape.format.safeParse(value).success;
}

export function validSubscriptionId(value: unknown): value is string {
  return isNonce(value);
}

export function validWebAgentEvent(value: unknown): value is AgentEvent {
  return agentEventSchema.safeParse(value).success;
}

function checkEnvelope(value: unknown): ValidationResult<AgentEventEnvelope> {
  return envelopeSchema.safeParse(value).success
    ? { valid: true, value: value as AgentEventEnvelope }
    : invalid;
}

export function validateAgentEventsParams(value: unknown): ValidationResult<AgentEventsParams> {
  const json = validateJson(value);
  if (!json.valid) return json;
  return hasExactKeys(json.value, ['events']) ? checkEvents(json.value.events) : invalid;
}

export function validateAgentEventsV2Params(value: unknown): ValidationResult<AgentEventsV2Params> {
  const json = validateJson(value);
  if (!json.valid) return json;
  if (!hasExactKeys(json.value, ['subscriptionId', 'events'])) return invalid;
  const { subscriptionId, events } = json.value;
  if (!validSubscriptionId(subscriptionId)) return invalid;
  const result = checkEvents(events);
  return result.valid ? { valid: true, value: { subscriptionId, ...result.value } } : result;
}

function checkEvents(events: unknown): ValidationResult<AgentEventsParams> {
  if (!Array.isArray(events) || events.length === 0 || events.length > MAX_EVENTS_PER_MESSAGE) {
    return invalid;
  }
  const accepted: AgentEventEnvelope[] = [];
  for (const event of events) {
    const result = checkEnvelope(event);
    if (!result.valid) return result;
    accepted.push(result.value);
  }
  return { valid: true, value: { events: accepted } };
}

export function validateAgentEventErrorParams(
  value: unknown,
): ValidationResult<AgentEventErrorParams> {
  const json = validateJson(value);
  if (!json.valid) return json;
  const isValid = hasExactKeys(json.value, ['reason']) && isAgentEventEnd(json.value.reason);
  return isValid ? (json as unknown as ValidationResult<AgentEventErrorParams>) : invalid;
}

export function validateAgentEventV2ErrorParams(
  value: unknown,
): ValidationResult<AgentEventV2ErrorParams> {
  const json = validateJson(value);
  if (!json.valid) return json;
  const isValid =
    hasExactKeys(json.value, ['subscriptionId', 'reason']) &&
    validSubscriptionId(json.value.subscriptionId) &&
    isAgentEventEnd(json.value.reason);
  return isValid ? (json as unknown as ValidationResult<AgentEventV2ErrorParams>) : invalid;
}

function isAgentEventEnd(value: unknown): value is AgentEventEnd {
  return (
    hasExactKeys(value, ['code']) && AGENT_EVENT_ERROR_CODES.some((code) => code === value.code)
  );
}

export function validateAgentEventDemand(value: unknown): ValidationResult<AgentEventDemand> {
  try {
    // Accessors could answer differently the next time that they are read.
    const fields = parseOptions(value, ['revision', 'subscriptionId', 'active']);
    const { revision, subscriptionId, active } = fields;
    const isValid =
      isSafeInteger(revision, 1) &&
      validSubscriptionId(subscriptionId) &&
      typeof active === 'boolean';
    return isValid ? { valid: true, value: { revision, subscriptionId, active } } : invalid;
  } catch {
    return invalid;
  }
}

/** Returns whether a request ends a subscription. Such requests are control traffic. */
export function isAgentEventStop(params: unknown): boolean {
  const demand = validateAgentEventDemand(params);
  return demand.valid && !demand.value.active;
}
