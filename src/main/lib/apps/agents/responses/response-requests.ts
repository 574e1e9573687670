import * as z from 'zod';
import { isRecord } from '#shared/json.ts';
import { invalidRequest } from '../capability-requests.ts';
import {
  type AgentContentRef,
  type AgentInputItem,
  agentInputItemSchema,
  assertAgentInputContext,
  assertResourceRef,
  normalizeAgentResponseContentRefs,
} from '../response-model.ts';
import type { SessionInputRequest } from './session-input-rows.ts';

const maxRequestIdLength = 256;

/** Reads the id under which a client may repeat its request. */
export function readClientRequestId(value: unknown, param = 'clientRequestId'): string {
  const isValid =
    typeof value === 'string' && value.trim() !== '' && value.length <= maxRequestIdLength;
  if (isValid) return value;
  throw invalidRequest(`${param} must be a text of 1 to ${maxRequestIdLength} characters`, param);
}

export function readParams(value: unknown, operation: string): Record<string, unknown> {
  if (isRecord(value)) return value;
  throw invalidRequest(`${operation} params must be an object`);
}

/** Returns the items of an input. A text stands for one message. */
export function normalizeAgentResponseInput(value: unknown): AgentInputItem[] {
  if (typeof value === 'string' && value.trim() !== '') {
    return [{ type: 'message', role: 'user', content: [{ type: 'input_text', text: value }] }];
  }
  if (!Array.isArray(value)) {
    throw invalidRequest('input must be a text or a list of items', 'input');
  }
  value.forEach((item: unknown, index) => {
    if (isRecord(item) && item.type === 'resource') {
      assertResourceRef(item.resource, `input[${index}].resource`);
    }
  });
  const { data } = z.array(agentInputItemSchema).safeParse(value);
  if (data) return data;
  throw invalidRequest('input contains an item that is not supported', 'input');
}

export interface CreateRequest {
  readonly clientRequestId: string;
  readonly input: readonly AgentInputItem[];
  readonly context?: unknown;
  readonly contentRefs?: readonly AgentContentRef[];
}

export function readCreateRequest(value: unknown): CreateRequest {
  const params = readParams(value, 'create');
  const clientRequestId = readClientRequestId(params.clientRequestId);
  const input = normalizeAgentResponseInput(params.input);
  const { context, contentRefs } = params;
  assertAgentInputContext(input, context);
  return {
    clientRequestId,
    input,
    ...(context !== undefined && { context }),
    ...(contentRefs !== undefined && {
      contentRefs: normalizeAgentResponseContentRefs(contentRefs),
    }),
  };
}

export function readInputRequest(value: unknown): SessionInputRequest {
  const params = readParams(value, 'input');
  const clientRequestId = readClientRequestId(params.clientRequestId);
  const input = normalizeAgentResponseInput(params.input);
  const { mode, context } = params;
  if (mode !== 'steer' && mode !== 'followup') {
    throw invalidRequest('input mode must be steer or followup', 'mode');
  }
  assertAgentInputContext(input, context);
  return { clientRequestId, input, mode, ...(context !== undefined && { context }) };
}

/** Reads which version of an input a change is based on. */
export function readInputRevision(value: unknown): {
  inputId: string;
  expectedRevision: number;
  input: unknown;
} {
  const { inputId, expectedRevision, input } = readParams(value, 'input');
  return {
    inputId: readClientRequestId(inputId, 'inputId'),
    expectedRevision: Number(expectedRevision),
    input,
  };
}

const defaultPageSize = 50;
const maxPageSize = 100;

export function readListRequest(value: unknown): {
  order?: 'asc' | 'desc';
  startingAfter?: string;
  limit: number;
} {
  const { order, startingAfter, limit } = readParams(value ?? {}, 'list');
  if (order !== undefined && order !== 'asc' && order !== 'desc') {
    throw invalidRequest('order must be asc or desc', 'order');
  }
  if (startingAfter !== undefined && (typeof startingAfter !== 'string' || startingAfter === '')) {
    throw invalidRequest('startingAfter must be a non-empty cursor', 'startingAfter');
  }
  if (limit !== undefined && !Number.isSafeInteger(limit)) {
    throw invalidRequest('limit must be an integer', 'limit');
  }
  return {
    ...(order && { order }),
    ...(startingAfter !== undefined && { startingAfter }),
    limit: Math.min(Math.max(Number(limit ?? defaultPageSize), 1), maxPageSize),
  };
}

/** Returns what an input says, if it is nothing but text. */
export function readPlainText(input: readonly AgentInputItem[]): string | undefined {
  const texts: string[] = [];
  for (const item of input) {
    if (item.type !== 'message') return undefined;
    for (const part of item.content) {
      if (part.type !== 'input_text') return undefined;
      texts.push(part.text);
    }
  }
  const text = texts.join('\n\n').trim();
  return text === '' ? undefined : text;
}
