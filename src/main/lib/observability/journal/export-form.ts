import { JsonTraceSerializer } from '@opentelemetry/otlp-transformer';
import type { ReadableSpan } from '@opentelemetry/sdk-trace-base';
import { redactDiagnosticJson, redactDiagnosticText } from '#main/lib/diagnostics/redaction.ts';
import { parseJson } from '#shared/json.ts';
import { agentTraceAttributes, type Attributes } from '../traces/attributes.ts';
import { observationAttributes } from '../traces/observations.ts';

const knownNames = new Set([
  'agent.turn',
  'agent.turn.start',
  'agent.turn.end',
  'agent.input',
  'agent.queue',
  'agent.compaction',
  'agent.context.budget',
  'agent.tool.result.size',
  'agent.engine',
  'agent.llm',
  'agent.llm.title',
  'agent.llm.summary',
  'agent.llm.utility',
  'agent.model.http',
  'agent.tool',
  'agent.execute',
  'agent.wait',
  'agent.hook',
  'agent.subagent',
  'agent.step',
  'agent.feedback',
]);
const resourceKeys = [
  'service.version',
  'service.namespace',
  'deployment.environment.name',
  'os.type',
  'host.arch',
];
export const modelContent =
  /^gen_ai\.(?:input\.messages|output\.messages|system_instructions|tool\.definitions)$/;

/**
 * Reduces a span to what may leave the computer: known names and attributes, no events and no status message.
 * Content of the conversation, if there is any, loses its secrets.
 */
export function agentTraceExportSpan(span: ReadableSpan): ReadableSpan {
  const context = span.spanContext();
  const { traceId, spanId, traceFlags } = context;
  const name = knownNames.has(span.name) ? span.name : 'agent.operation';
  const { kind, parentSpanContext, startTime, endTime, duration, ended, status } = span;
  return {
    name,
    kind,
    spanContext: () => ({ traceId, spanId, traceFlags }),
    parentSpanContext,
    startTime,
    endTime,
    duration,
    ended,
    status: { code: status.code },
    attributes: {
      ...withoutSecrets(agentTraceAttributes(span.attributes, name)),
      ...observationAttributes(name, span.attributes),
    },
    // Each span has its own resource object, so that a batch holds one entry for each span.
    resource: toResource(span.resource.attributes),
    instrumentationScope: { name: 'nuvikwork.desktop.agent', version: 'v1' },
    events: [],
    links: [],
    droppedAttributesCount: 0,
    droppedEventsCount: 0,
    droppedLinksCount: 0,
  };
}

/** Returns the spans, which are in their export form, as an OTLP/JSON request. */
export function encodeDiagnosticBatch(spans: readonly ReadableSpan[]): string {
  return Buffer.from(JsonTraceSerializer.serializeRequest([...spans])!).toString();
}

/** Returns the resource of a span that may leave. It says which program and which kind of computer has run the turn. */
export function toResource(given: Readonly<Record<string, unknown>>): ReadableSpan['resource'] {
  const attributes: Record<string, string> = { 'service.name': 'nuvikwork-desktop-agent' };
  for (const key of resourceKeys) {
    const value = given[key];
    if (typeof value === 'string') attributes[key] = value;
  }
  const resource: ReadableSpan['resource'] = {
    attributes,
    merge: () => resource,
    getRawAttributes: () => Object.entries(attributes),
  };
  return resource;
}

function withoutSecrets(attributes: Attributes): Attributes {
  for (const [key, value] of Object.entries(attributes)) {
    if (typeof value !== 'string' || !modelContent.test(key)) continue;
    const content = parseJson(value);
    attributes[key] =
      typeof content === 'object'
        ? JSON.stringify(redactDiagnosticJson(content))
        : redactDiagnosticText(value);
  }
  return attributes;
}
