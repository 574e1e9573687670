import type { HrTime } from '@opentelemetry/api';
import type { ReadableSpan } from '@opentelemetry/sdk-trace-base';
import { structuralSpan } from './engine-spans.ts';

export const ROOT_SPAN_NAME = 'agent.turn';
const sampled = 1;

interface SpanFacts extends Pick<
  ReadableSpan,
  'name' | 'attributes' | 'status' | 'startTime' | 'endTime' | 'resource'
> {
  traceId: string;
  spanId: string;
  parentSpanId?: string;
  /** The instrumentation that has measured the span. */
  scope: string;
  kind?: ReadableSpan['kind'];
}

/** Creates a finished span from facts that were measured elsewhere. */
export function createSpan({
  traceId,
  spanId,
  parentSpanId,
  scope,
  ...facts
}: SpanFacts): ReadableSpan {
  const contextOf = (id: string) => ({ traceId, spanId: id, traceFlags: sampled });
  const context = contextOf(spanId);
  return {
    kind: 0,
    ...facts,
    spanContext: () => context,
    parentSpanContext: parentSpanId ? contextOf(parentSpanId) : undefined,
    duration: durationOf(facts.startTime, facts.endTime),
    instrumentationScope: { name: scope },
    events: [],
    links: [],
    ended: true,
    droppedAttributesCount: 0,
    droppedEventsCount: 0,
    droppedLinksCount: 0,
  };
}

/** Copies a span, so that the SDK's own object can be released and attributes can still be added. */
export function detachSpan(span: ReadableSpan): ReadableSpan {
  const context = span.spanContext();
  const { name, kind, parentSpanContext, startTime, endTime, duration, resource } = span;
  const { instrumentationScope, droppedAttributesCount, droppedEventsCount, droppedLinksCount } =
    span;
  return {
    name,
    kind,
    spanContext: () => context,
    parentSpanContext,
    startTime,
    endTime,
    duration,
    status: { ...span.status },
    attributes: { ...span.attributes },
    resource,
    instrumentationScope,
    events: [...span.events],
    links: [],
    ended: true,
    droppedAttributesCount,
    droppedEventsCount,
    droppedLinksCount,
  };
}

/** Reduces a span to its place in the trace. */
export function toStructuralSpan(span: ReadableSpan): ReadableSpan {
  return structuralSpan(span as ReadableSpan & Parameters<typeof structuralSpan>[0]);
}

export function isAnomaly({ status, attributes }: Pick<ReadableSpan, 'status' | 'attributes'>) {
  return (
    status.code === 2 ||
    attributes['nk.execution.result'] === 'cancelled' ||
    attributes['nk.outcome'] === 'cancelled'
  );
}

export function toHrTime(milliseconds: number): HrTime {
  const seconds = Math.floor(milliseconds / 1000);
  return [seconds, Math.round((milliseconds - seconds * 1000) * 1e6)];
}

export const toMilliseconds = ([seconds, nanoseconds]: HrTime): number =>
  seconds * 1000 + nanoseconds / 1e6;

function durationOf(start: HrTime, end: HrTime): HrTime {
  return toHrTime(Math.max(0, toMilliseconds(end) - toMilliseconds(start)));
}
