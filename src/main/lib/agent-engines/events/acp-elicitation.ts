import * as z from 'zod';
import { isRecord } from '#shared/json.ts';
import type {
  ElicitationField,
  EngineInteractionRequest,
  EngineInteractionResponse,
  EngineQuestionOption,
} from './engine-interaction.ts';
import {
  fieldsOf,
  lenient,
  metadataOf,
  readEach,
  textOf,
  withoutUndefined,
} from './wire-values.ts';

/** Pairs a request of an engine with the encoding of the host's answer to it. */
export interface AcpInteractionExchange {
  request: EngineInteractionRequest;
  encode: (response: EngineInteractionResponse) => object;
}

function paramsOfMode(method: string, params: unknown, mode: string) {
  const isOfMode = method === 'elicitation/create' && isRecord(params) && params.mode === mode;
  return isOfMode ? params : undefined;
}

function readCommonFields(params: Record<string, unknown>, fallbackId: string) {
  const toolCallId = textOf(params.toolCallId);
  const requestId = textOf(
    typeof params.requestId === 'number' ? `${params.requestId}` : params.requestId,
  );
  return withoutUndefined({
    interactionId: toolCallId ?? requestId ?? fallbackId,
    sessionId: textOf(params.sessionId),
    toolCallId,
    requestId,
    metadata: metadataOf(params),
  });
}

export function decodeAcpUrlElicitation(
  method: string,
  rawParams: unknown,
  fallbackId: string,
): AcpInteractionExchange | undefined {
  const params = paramsOfMode(method, rawParams, 'url');
  if (!params) return undefined;
  const message = textOf(params.message);
  const elicitationId = textOf(params.elicitationId);
  const url = z.url({ protocol: /^https?$/ }).safeParse(params.url).data;
  if (!message || !elicitationId || !url) {
    throw new Error('ACP URL elicitation has no valid message, elicitationId, or web URL');
  }
  const common = readCommonFields(params, fallbackId);
  return {
    request: { kind: 'elicitation-url', ...common, message, elicitationId, url },
    encode: encodeElicitationAnswer,
  };
}

export function decodeAcpFormElicitation(
  method: string,
  rawParams: unknown,
  fallbackId: string,
): AcpInteractionExchange | undefined {
  const params = paramsOfMode(method, rawParams, 'form');
  if (!params) return undefined;
  const message = textOf(params.message);
  const { properties, required } = fieldsOf(params.requestedSchema);
  const entries = Object.entries(fieldsOf(properties));
  if (!message || entries.length === 0) {
    throw new Error('ACP form elicitation has no message or fields');
  }
  const requiredNames = readEach(required, textOf);
  const fields = entries.map(([name, schema]) =>
    readField(name, fieldsOf(schema), requiredNames.includes(name)),
  );
  return {
    request: { kind: 'elicitation-form', ...readCommonFields(params, fallbackId), message, fields },
    encode: encodeElicitationAnswer,
  };
}

const bound = lenient(z.number());
const optionalText = lenient(z.string());
const fieldSchema = z.object({
  type: z.enum(['string', 'number', 'integer', 'boolean', 'array']).catch('string'),
  title: optionalText,
  description: optionalText,
  pattern: optionalText,
  minimum: bound,
  maximum: bound,
  minLength: bound,
  maxLength: bound,
  minItems: bound,
  maxItems: bound,
});

function readField(
  name: string,
  schema: Record<string, unknown>,
  required: boolean,
): ElicitationField {
  const field = fieldSchema.parse(schema);
  const options = readFieldOptions(field.type, schema);
  return withoutUndefined({
    name,
    ...field,
    required,
    options,
    defaultValue: schema.default ?? undefined,
  });
}

function readFieldOptions(type: string, schema: Record<string, unknown>): EngineQuestionOption[] {
  if (type === 'boolean') return readChoices(undefined, ['true', 'false']);
  if (type === 'string') return readChoices(schema.oneOf, schema.enum);
  if (type !== 'array') return [];
  if (!isRecord(schema.items)) throw new Error('ACP elicitation array field has no items schema');
  const options = readChoices(schema.items.anyOf, schema.items.enum);
  if (options.length === 0) throw new Error('ACP elicitation array field has no supported options');
  return options;
}

function readChoices(titled: unknown, untitled: unknown): EngineQuestionOption[] {
  const read = (choice: unknown): EngineQuestionOption | undefined => {
    const { const: constant = choice, title, description } = fieldsOf(choice);
    const value = textOf(constant);
    if (!value) return undefined;
    return { value, label: textOf(title) ?? value, description: textOf(description) ?? '' };
  };
  const options = readEach(titled, read);
  return options.length > 0 ? options : readEach(untitled, read);
}

function encodeElicitationAnswer(response: EngineInteractionResponse): object {
  const { action } = response;
  if (action === 'submit') return { action: 'accept', content: response.values };
  if (action === 'answer') return { action: 'accept', content: response.answers };
  if (action === 'cancel') return { action };
  const isDeclined = action === 'decline' || action === 'reject' || action === 'reject-always';
  return { action: isDeclined ? 'decline' : 'accept' };
}
