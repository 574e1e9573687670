import type { ReadableSpan } from '@opentelemetry/sdk-trace-base';
import * as z from 'zod';
import { parseJson } from '#shared/json.ts';
import type { Attributes } from '../traces/attributes.ts';
import { createSpan } from '../traces/spans.ts';
import { modelContent, toResource } from './export-form.ts';

const time = z.tuple([z.number(), z.number()]);

/** The content of a span's file. */
const storedSpanSchema = z.object({
  version: z.literal(1),
  /** A span is stored as it was received, and again in the form in which it leaves. */
  form: z.enum(['received', 'export']),
  name: z.string(),
  kind: z.int().min(0).max(4),
  traceId: z.string(),
  spanId: z.string(),
  parentSpanId: z.string().optional(),
  startTime: time,
  endTime: time,
  status: z.object({ code: z.int().min(0).max(2) }),
  scope: z.string(),
  attributes: z.record(z.string(), z.unknown()),
  resource: z.record(z.string(), z.unknown()),
  /** The sizes of what the engine has told of the conversation. The texts themselves are not needed here. */
  detailBytes: z.record(z.string(), z.number()).optional(),
});

type StoredSpan = z.infer<typeof storedSpanSchema>;

export function serializeSpan(
  span: ReadableSpan,
  form: StoredSpan['form'],
  details?: Attributes,
): string {
  const { traceId, spanId } = span.spanContext();
  const { name, kind, startTime, endTime, status, attributes } = span;
  const stored: StoredSpan = {
    version: 1,
    form,
    name,
    kind,
    traceId,
    spanId,
    parentSpanId: span.parentSpanContext?.spanId,
    startTime,
    endTime,
    status: { code: status.code },
    scope: span.instrumentationScope.name,
    attributes,
    resource: span.resource.attributes,
    ...(details && { detailBytes: sizesOf(details) }),
  };
  return JSON.stringify(stored);
}

/** Parses the content of a span's file. Returns undefined if it is damaged. */
const parseStoredSpan = (text: string): StoredSpan | undefined =>
  storedSpanSchema.safeParse(parseJson(text)).data;

/** Returns a stored span that may leave, or undefined if only its received form is stored. */
export function restoreExportSpan(text: string): ReadableSpan | undefined {
  const stored = parseStoredSpan(text);
  if (stored?.form !== 'export') return undefined;
  return createSpan({
    ...stored,
    attributes: stored.attributes as ReadableSpan['attributes'],
    resource: toResource(stored.resource),
  });
}

function sizesOf(details: Attributes): Record<string, number> {
  return Object.fromEntries(
    Object.entries(details).map(([key, value]) => [key, Buffer.byteLength(JSON.stringify(value))]),
  );
}

/** Returns what a stored span tells about the work, without what was said. */
export function summarizeStoredSpan(text: string): object | undefined {
  const stored = parseStoredSpan(text);
  if (!stored) return undefined;
  const kept = Object.entries(stored.attributes).filter(([key]) => !modelContent.test(key));
  return { ...stored, attributes: Object.fromEntries(kept) };
}
