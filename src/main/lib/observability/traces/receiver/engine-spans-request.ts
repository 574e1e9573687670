import * as z from 'zod';
import { type Attributes, MODEL_CONTENT, redactModelContent } from '../attributes.ts';
import { type FieldSpecification, projectFields, scalar } from '../engine-spans.ts';

const id = (length: number) =>
  z
    .string()
    .regex(new RegExp(`^[0-9a-f]{${length}}$`, 'i'))
    .toLowerCase();
/** Collectors refuse the whole request for a time that does not fit 64 bits. */
const nanoseconds = z
  .union([z.string().regex(/^\d{1,19}$/), z.number().min(0).max(1e19).multipleOf(1)])
  .transform(BigInt);

/** A span in the JSON form of the protocol. */
const spanSchema = z.object({
  traceId: id(32),
  spanId: id(16),
  parentSpanId: id(16).optional().catch(undefined),
  name: z.string(),
  startTimeUnixNano: nanoseconds,
  endTimeUnixNano: nanoseconds,
  attributes: z
    .array(z.object({ key: z.string(), value: z.record(z.string(), z.unknown()) }))
    .default([]),
  status: z.object({ code: z.number().optional().catch(undefined) }).default({}),
});

export type EngineSpan = z.infer<typeof spanSchema>;

const requestSchema = z.object({
  resourceSpans: z
    .array(z.object({ scopeSpans: z.array(z.object({ spans: z.array(z.unknown()).default([]) })) }))
    .default([]),
});

/** Reads the body of an export request. Malformed spans are only counted. Throws if the body is no such request. */
export function readEngineSpans(body: unknown): { spans: EngineSpan[]; malformed: number } {
  const all = requestSchema
    .parse(body)
    .resourceSpans.flatMap(({ scopeSpans }) => scopeSpans.flatMap(({ spans }) => spans));
  const spans = all.flatMap((span) => spanSchema.safeParse(span).data ?? []);
  return { spans, malformed: all.length - spans.length };
}

export type SpanCategory = 'llm' | 'tool' | 'execute' | 'wait' | 'hook' | 'subagent' | 'step';

const namedCategory = /^agent\.(llm|tool|execute|wait|hook|subagent|step)(?:\.|$)/;
/** The operations of the semantic conventions for generative AI. */
const operations: Readonly<Record<string, SpanCategory>> = {
  chat: 'llm',
  generate_content: 'llm',
  text_completion: 'llm',
  execute_tool: 'tool',
  invoke_agent: 'subagent',
  create_agent: 'subagent',
};

const tokens = (name: string, ...others: string[]): FieldSpecification => ({
  sources: [`gen_ai.usage.${name}`, ...others],
  target: `gen_ai.usage.${name}`,
  type: 'integer',
});
const text = (target: string, ...others: string[]): FieldSpecification => ({
  sources: [target, ...others],
  target,
  type: 'text',
});

const fields: readonly FieldSpecification[] = [
  text('gen_ai.request.model', 'gen_ai.response.model'),
  text('nk.llm.purpose'),
  text('nk.step.kind'),
  text('nk.outcome'),
  text('nk.execution.result'),
  text('nk.execution.result_source'),
  text('nk.error.kind', 'error.type'),
  text('nk.error.code'),
  text('nk.tool.key', 'gen_ai.tool.name'),
  text('nk.tool.call.id', 'gen_ai.tool.call.id'),
  text('nk.upstream.trace.id'),
  text('nk.upstream.request.id'),
  tokens('input_tokens', 'gen_ai.usage.prompt_tokens'),
  tokens('output_tokens', 'gen_ai.usage.completion_tokens'),
  tokens('reasoning_tokens'),
  tokens(
    'cache_read_tokens',
    'gen_ai.usage.cache_read.input_tokens',
    'gen_ai.usage.cache_read_input_tokens',
  ),
  tokens(
    'cache_write_tokens',
    'gen_ai.usage.cache_creation.input_tokens',
    'gen_ai.usage.cache_creation_input_tokens',
  ),
  tokens('total_tokens'),
];

export interface EngineSpanFacts {
  category: SpanCategory | undefined;
  attributes: Attributes;
  /** What was said to and by the model. */
  details: Attributes;
}

/** Maps an engine's attributes to ours. `takesContent` says whether the conversation may be quoted. */
export function describeEngineSpan(span: EngineSpan, takesContent: boolean): EngineSpanFacts {
  const source = Object.fromEntries(span.attributes.map(({ key, value }) => [key, value]));
  const operation = source['gen_ai.operation.name'];
  const category =
    (namedCategory.exec(span.name)?.[1] as SpanCategory | undefined) ??
    operations[String(operation && scalar(operation))];
  const attributes: Attributes = {};
  const reasons = new Set<string>();
  projectFields(source, fields, attributes, reasons);
  if (reasons.size > 0) attributes['nk.capture.reasons'] = [...reasons];
  attributes['nk.execution.result'] ??= span.status.code === 2 ? 'failed' : 'succeeded';
  const details: Attributes = {};
  for (const key of takesContent && category === 'llm' ? MODEL_CONTENT : []) {
    const content = source[key] && scalar(source[key]);
    if (typeof content === 'string') details[key] = redactModelContent(content);
  }
  return { category, attributes, details };
}
