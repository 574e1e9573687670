import {
  type Attributes,
  context,
  type Span,
  SpanStatusCode,
  type SpanOptions,
  trace,
} from '@opentelemetry/api';
import { redactDiagnosticText } from '#main/lib/diagnostics/redaction.ts';
import { errorMessage } from '#shared/errors.ts';
import type { PhaseEnd } from '../request-options.ts';

export interface NetworkSpanResult extends Omit<PhaseEnd, 'attributes'> {
  durationMs?: number;
}

export interface NetworkSpan {
  span: Span;
  metadata: { attributes: Attributes };
  /** Runs `work` with this span as the active one. */
  runInContext: <Result>(work: () => Result) => Result;
  /** Finishes the span. Later calls do nothing. */
  end: (result: NetworkSpanResult) => void;
}

/** Starts a span in the active trace. It records nothing until a tracer provider is registered. */
export function startSpan(
  { operation, name = operation, ...options }: SpanOptions & { operation: string; name?: string },
  tracer = trace.getTracer('nuvikwork.network', '1'),
): NetworkSpan {
  const attributes = { 'devizovev.operation': operation, ...options.attributes };
  const span = tracer.startSpan(name, { ...options, attributes });
  let hasEnded = false;
  return {
    span,
    metadata: { attributes },
    runInContext: (work) => context.with(trace.setSpan(context.active(), span), work),
    end(result) {
      if (!hasEnded) finishNetworkSpan(span, result);
      hasEnded = true;
    },
  };
}

/** Records a request's result on its span and ends the span. Error messages are redacted. */
export function finishNetworkSpan(
  span: Span,
  { statusCode, durationMs, outcome, error }: NetworkSpanResult,
): void {
  span.setAttributes({
    'http.status_code': statusCode,
    'devizovev.network.duration_ms': durationMs,
    'devizovev.network.outcome': outcome,
  });
  const message = error === undefined ? undefined : redactDiagnosticText(errorMessage(error));
  if (message !== undefined || outcome === 'failure')
    span.setStatus({ code: SpanStatusCode.ERROR, message });
  if (message !== undefined) span.recordException(message);
  span.end();
}
