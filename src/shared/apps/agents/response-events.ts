import { isRecord } from '../../json.ts';
import {
  isGeneratedJsonValue,
  matchesDescriptor,
  type SchemaDescriptor,
} from '../descriptors/schema-descriptors.ts';

/**
 * Everything that happens to an agent's response, as application code, views and the conversation read it. Replayable
 * events are numbered from 1 without gaps and stored; previews, such as parts of a text, reach only those who read live.
 */

const text: SchemaDescriptor = { kind: 'string' };
const filled: SchemaDescriptor = { kind: 'string', minLength: 1 };
const count: SchemaDescriptor = { kind: 'integer', minimum: 0 };

function literal(value: string): SchemaDescriptor {
  return { kind: 'literal', value };
}

function oneOf(values: readonly string[]): SchemaDescriptor {
  return { kind: 'union', variants: values.map(literal) };
}

/** Returns the form of a record. Names that end in "?" are optional. */
function record(
  members: Readonly<Record<string, SchemaDescriptor>>,
): Extract<SchemaDescriptor, { kind: 'object' }> {
  const names = Object.keys(members);
  return {
    kind: 'object',
    properties: Object.fromEntries(names.map((name) => [name.replace('?', ''), members[name]!])),
    required: names.filter((name) => !name.endsWith('?')),
  };
}

/** The errors that a response can end with, which are fewer than those that application code can meet. */
export const agentResponseErrorCodes = [
  'INVALID_REQUEST',
  'INVALID_AGENT_SPEC',
  'AGENT_REGISTRATION_CONFLICT',
  'AGENT_HANDLE_REVOKED',
  'CAPABILITY_UNAVAILABLE',
  'CAPABILITY_VERSION_UNSUPPORTED',
  'CAPABILITY_REVOKED',
  'RUNTIME_SUSPENDED',
  'RUNTIME_UNAVAILABLE',
  'RESPONSE_NOT_FOUND',
  'RESPONSE_TERMINAL',
  'IDEMPOTENCY_CONFLICT',
  'EVENT_CURSOR_EXPIRED',
  'INTERACTION_NOT_RESPONDABLE',
  'INTERACTION_TYPE_MISMATCH',
  'INTERACTION_EXPIRED',
  'INTERACTION_CONFLICT',
  'INTERNAL_ERROR',
] as const;

/** Why a response failed, or one of its tool calls. */
export interface AgentResponseError {
  readonly code: (typeof agentResponseErrorCodes)[number];
  readonly message: string;
  readonly param?: string;
}

/** A server whose tools the agent does not have, because it cannot be reached. */
export type AgentConnectorFailure = {
  readonly serverName: string;
  /** Whether the application has brought the server, or the host. */
  readonly type: 'nkapp' | 'host';
  readonly stage: 'resolve' | 'connect' | 'discover';
  readonly code: string;
  readonly message: string;
};

export const agentResponseIncompleteReasons = [
  'max_output_limit',
  'context_limit',
  'runtime_limit',
  'policy_stop',
  'runtime_restart',
] as const;

const responseError = record({
  code: oneOf(agentResponseErrorCodes),
  message: text,
  'param?': filled,
});

const options: SchemaDescriptor = {
  kind: 'array',
  minItems: 1,
  items: record({ id: filled, label: filled, 'description?': text }),
};

const question: SchemaDescriptor = {
  kind: 'union',
  discriminator: 'type',
  variants: [
    record({
      type: literal('text'),
      prompt: filled,
      required: { kind: 'boolean' },
      maxLength: count,
    }),
    record({ type: literal('confirm'), prompt: filled }),
    record({ type: literal('single_select'), prompt: filled, options }),
    record({
      type: literal('multi_select'),
      prompt: filled,
      options,
      minItems: count,
      maxItems: count,
    }),
  ],
};

const interactionBase = { id: filled, createdAt: filled, 'expiresAt?': filled };

export const agentInteraction: SchemaDescriptor = {
  kind: 'union',
  discriminator: 'type',
  variants: [
    record({
      ...interactionBase,
      type: literal('user_question'),
      // The application answers it.
      respondableBy: literal('uvt'),
      question,
    }),
    record({
      ...interactionBase,
      type: literal('permission'),
      respondableBy: literal('host'),
      permission: record({ id: filled, toolName: filled, 'description?': text }),
    }),
    record({
      ...interactionBase,
      type: literal('tool_budget'),
      respondableBy: literal('host'),
      budget: record({
        id: filled,
        toolCallCount: count,
        threshold: count,
        recentTools: { kind: 'array', items: filled },
      }),
    }),
  ],
};

const empty = record({});

/** The payloads whose form is checked here. The others hold records of the response model. */
const replayablePayloads = {
  'response.output_text.done': record({ 'itemId?': filled, text }),
  'response.tool_call.started': record({
    item: record({
      id: filled,
      type: literal('tool_call'),
      name: filled,
      status: oneOf(['in_progress', 'completed', 'failed']),
      'summary?': text,
    }),
  }),
  'response.tool_call.completed': record({ toolCallId: filled, 'summary?': text }),
  'response.tool_call.failed': record({ toolCallId: filled, error: responseError }),
  'response.interaction.required': record({ interaction: agentInteraction }),
  'response.interaction.resolved': record({ interactionId: filled }),
  'response.cancel_requested': empty,
  'response.completed': empty,
  'response.incomplete': record({
    incompleteDetails: record({ reason: oneOf(agentResponseIncompleteReasons) }),
  }),
  'response.failed': record({ error: responseError }),
  'response.cancelled': empty,
  'response.connector.failed': {
    ...record({
      serverName: filled,
      type: oneOf(['nkapp', 'host']),
      stage: oneOf(['resolve', 'connect', 'discover']),
      code: filled,
      message: filled,
    }),
    sinceRuntime: '1.0.0-beta.6',
  },
} as const satisfies Record<string, SchemaDescriptor>;

/** The member of a payload that holds a record of the response model. */
const modelPayloads = {
  'response.created': 'response',
  'response.input_submitted': 'input',
  'response.output_item.done': 'output',
} as const;

const previewPayloads = {
  'response.output_text.delta': record({ 'itemId?': filled, delta: text }),
  'response.tool_progress.delta': record({ toolCallId: filled, delta: text }),
  'response.reasoning_summary.delta': record({ delta: text }),
} as const satisfies Record<string, SchemaDescriptor>;

export type ReplayableEventType = keyof typeof replayablePayloads | keyof typeof modelPayloads;
export type PreviewEventType = keyof typeof previewPayloads;

export interface ReplayableAgentEvent {
  readonly delivery: 'replayable';
  readonly responseId: string;
  readonly sequenceNumber: number;
  readonly createdAt: string;
  readonly type: ReplayableEventType;
  readonly payload: Readonly<Record<string, unknown>>;
}

export interface PreviewAgentEvent {
  readonly delivery: 'preview';
  readonly responseId: string;
  /** Names the sequence that `offset` counts in. */
  readonly streamId: string;
  readonly offset: number;
  readonly createdAt: string;
  readonly type: PreviewEventType;
  readonly payload: Readonly<Record<string, unknown>>;
}

export type AgentResponseEvent = ReplayableAgentEvent | PreviewAgentEvent;

const envelopeKeys = {
  replayable: ['delivery', 'responseId', 'sequenceNumber', 'createdAt', 'type', 'payload'],
  preview: ['delivery', 'responseId', 'streamId', 'offset', 'createdAt', 'type', 'payload'],
} as const;

/** Tests for a complete event that the runtime version knows. */
export function isAgentResponseEvent(
  value: unknown,
  runtimeVersion: string,
): value is AgentResponseEvent {
  if (!isRecord(value) || !isGeneratedJsonValue(value)) return false;
  const { delivery, responseId, createdAt, type, payload } = value;
  if (delivery !== 'replayable' && delivery !== 'preview') return false;
  const keys = envelopeKeys[delivery];
  if (Object.keys(value).length !== keys.length) return false;
  if (!keys.every((key) => Object.hasOwn(value, key))) return false;
  if (![responseId, createdAt].every((item) => typeof item === 'string' && item !== ''))
    return false;
  const position = delivery === 'preview' ? value.offset : value.sequenceNumber;
  if (!Number.isSafeInteger(position) || Number(position) < 0) return false;
  if (delivery === 'preview') {
    if (typeof value.streamId !== 'string' || value.streamId === '') return false;
    return matchesPayload(previewPayloads, type, payload, runtimeVersion);
  }
  if (typeof type === 'string' && Object.hasOwn(modelPayloads, type)) {
    const member = modelPayloads[type as keyof typeof modelPayloads];
    return isRecord(payload) && Object.hasOwn(payload, member);
  }
  return matchesPayload(replayablePayloads, type, payload, runtimeVersion);
}

function matchesPayload(
  payloads: Readonly<Record<string, SchemaDescriptor>>,
  type: unknown,
  payload: unknown,
  runtimeVersion: string,
): boolean {
  if (typeof type !== 'string' || !Object.hasOwn(payloads, type)) return false;
  return matchesDescriptor(payload, payloads[type]!, runtimeVersion);
}

const terminalEvents = {
  'response.completed': 'completed',
  'response.failed': 'failed',
  'response.cancelled': 'cancelled',
  'response.incomplete': 'incomplete',
} as const;

/** Returns the status with which an event ends its response, if it does. */
export function terminalStatusOf(
  type: ReplayableEventType,
): (typeof terminalEvents)[keyof typeof terminalEvents] | undefined {
  return Object.hasOwn(terminalEvents, type)
    ? terminalEvents[type as keyof typeof terminalEvents]
    : undefined;
}
