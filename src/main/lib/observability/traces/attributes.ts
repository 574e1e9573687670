import { redactDiagnosticJson, redactDiagnosticText } from '#main/lib/diagnostics/redaction.ts';
import { parseJson } from '#shared/json.ts';

export type AttributeValue = string | number | boolean | string[];
export type Attributes = Record<string, AttributeValue>;

/** Only model spans may carry these attributes, which quote the conversation. */
export const MODEL_CONTENT = [
  'gen_ai.input.messages',
  'gen_ai.output.messages',
  'gen_ai.system_instructions',
  'gen_ai.tool.definitions',
];

export const TOKEN_KEYS = [
  'gen_ai.usage.input_tokens',
  'gen_ai.usage.output_tokens',
  'gen_ai.usage.reasoning_tokens',
  'gen_ai.usage.cache_read_tokens',
  'gen_ai.usage.cache_write_tokens',
  'gen_ai.usage.total_tokens',
];

const OWN_KEYS = new Set([
  'nk.telemetry.schema.version',
  'nk.metrics.version',
  'nk.telemetry.source',
  'nk.telemetry.node.kind',
  'nk.telemetry.completeness',
  'nk.telemetry.parent_resolution',
  'nk.telemetry.reasons',
  'nk.capture.reasons',
  'nk.capture.state',
  'nk.diagnostic.record_ref',
  'gen_ai.conversation.id',
  'gen_ai.request.model',
  'nk.session.id',
  'nk.turn.id',
  'nk.harness.name',
  'nk.harness.version',
  'nk.identity.state',
  'nk.user.id',
  'nk.org.id',
  'nk.outcome',
  'nk.execution.result',
  'nk.execution.result_source',
  'nk.native.execution.result',
  'nk.native.parent_span.id',
  'nk.termination.reason',
  'nk.error.kind',
  'nk.error.stage',
  'nk.error.code',
  'nk.error.reason',
  'nk.error.phase',
  'nk.error.http_status',
  'nk.error.missing_fields',
  'nk.llm.purpose',
  'nk.step.index',
  'nk.step.kind',
  'nk.step.order',
  'nk.step.span.id',
  'nk.usage.invalid_fields',
  'nk.upstream.trace.id',
  'nk.upstream.request.id',
  'nk.feedback.action',
  'nk.feedback.reasons',
  'nk.feedback.comment',
  'nk.feedback.workspace_mode',
  ...TOKEN_KEYS,
]);

/** The host sets these attributes itself; an operation cannot override them. */
export const RESERVED_ATTRIBUTES = new Set([
  'nk.telemetry.schema.version',
  'nk.metrics.version',
  'nk.telemetry.source',
  'nk.telemetry.node.kind',
  'gen_ai.conversation.id',
  'nk.session.id',
  'nk.turn.id',
  'nk.execution.result',
]);

const summaryKey = new RegExp(
  [
    String.raw`nk\.llm\.(?:call|error|cancelled|denied|timeout|unknown)_count`,
    String.raw`nk\.usage\.(?:input|output|reasoning|cache_read|cache_write|total)\.(?:state|known_call_count|invalid_call_count|coverage)`,
    String.raw`nk\.usage\.cache_hit\.(?:known_call_count|coverage|input_tokens|read_tokens)`,
    String.raw`nk\.usage\.(?:scope|finalization|missing_fields|state|cache_hit_ratio)`,
  ]
    .map((key) => `^${key}$`)
    .join('|'),
);
const responseMeasurement = /^(?:nk\.turn\.ttft_|gen_ai\.response\.)[a-z_]+$/;
const modelSpan = /^agent\.llm(?:\.(?:title|summary|utility))?$/;

const MAX_TEXT_BYTES = 512;
const MAX_LIST_ITEMS = 16;
const MAX_ITEM_BYTES = 128;

export const isModelSpan = (spanName: string): boolean => modelSpan.test(spanName);

/** Returns whether the key summarises a turn's model calls. */
export function isModelSummaryAttribute(key: string): boolean {
  return TOKEN_KEYS.includes(key) || summaryKey.test(key);
}

/** Keeps known keys with short values that hold no secret. Model content is kept only on model spans. */
export function agentTraceAttributes(
  attributes: Readonly<Record<string, unknown>>,
  spanName = '',
): Attributes {
  const result: Attributes = {};
  for (const [key, value] of Object.entries(attributes)) {
    const isContent = MODEL_CONTENT.includes(key);
    const isAllowed = isContent
      ? isModelSpan(spanName) && typeof value === 'string'
      : (OWN_KEYS.has(key) || isModelSummaryAttribute(key) || responseMeasurement.test(key)) &&
        isShortValue(value);
    if (isAllowed) result[key] = value as AttributeValue;
  }
  return result;
}

/** Removes secrets from what was said to or by a model, which is usually a list of messages as JSON. */
export function redactModelContent(content: string): string {
  const parsed = parseJson(content);
  if (typeof parsed !== 'object') return redactDiagnosticText(content);
  return JSON.stringify(redactDiagnosticJson(parsed));
}

function isShortValue(value: unknown): boolean {
  if (typeof value === 'boolean' || Number.isFinite(value)) return true;
  if (!Array.isArray(value)) return isShortText(value, MAX_TEXT_BYTES);
  return value.length <= MAX_LIST_ITEMS && value.every((item) => isShortText(item, MAX_ITEM_BYTES));
}

/** Returns whether the value is a string within the size limit that holds no secret. */
export function isShortText(value: unknown, maxBytes: number): value is string {
  return (
    typeof value === 'string' &&
    Buffer.byteLength(value) <= maxBytes &&
    redactDiagnosticText(value) === value
  );
}
