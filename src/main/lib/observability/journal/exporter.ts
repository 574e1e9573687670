import type { ReadableSpan, SpanExporter } from '@opentelemetry/sdk-trace-base';
import { retryAfterMs } from '#main/lib/config/product-api/send-request.ts';
import { readBoundedBody } from '#main/lib/system/bounded-body.ts';
import { backoffDelay } from '#shared/async/backoff.ts';
import { DeadlineError, withDeadline } from '#shared/async/deadline.ts';
import { CodedError, errorMessage, type ErrorCodesByArea } from '#shared/errors.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import type { PacedExporter } from '../traces/span-pipeline.ts';
import { spanRef, type TraceExporterOptions } from '../traces/types.ts';
import { agentTraceExportSpan, encodeDiagnosticBatch } from './export-form.ts';
import { AGENT_TRACE_RETRY_DEFAULTS } from './defaults.ts';

const maxExports = 8;
const queueRetryMs = 2000;
const maxFailures = 32;
const maxAuthenticationMs = 5000;
const maxReplyBytes = 64 * 1024;
const retryableStatuses = new Set([401, 408, 425, 429]);
/** The answers of a collector that is overloaded, and of those who answer in its place. */
const awayStatuses = new Set([429, 502, 503, 504]);

type ExportResult = Parameters<Parameters<SpanExporter['export']>[1]>[0];
type ExportCode = ErrorCodesByArea['traceExport'];

type AttemptResult =
  | { delivery: 'collector_accepted'; reason?: 'partial_success' }
  | {
      delivery: 'retryable' | 'rejected';
      reason: ExportCode;
      retryAfterMs?: number;
      isAway?: boolean;
    };

interface ExportFailure {
  kind?: 'retryable' | 'rejected';
  retryAfterMs?: number;
  /** False if no request was sent, which says nothing about the collector. */
  attempted?: boolean;
}

export class DiagnosticExportError extends CodedError {
  readonly kind: 'retryable' | 'rejected';
  readonly retryAfterMs: number | undefined;
  readonly attempted: boolean;

  constructor(code: ExportCode, failure: ExportFailure) {
    super(code);
    this.kind = failure.kind ?? 'retryable';
    this.retryAfterMs = failure.retryAfterMs;
    this.attempted = failure.attempted ?? false;
  }
}

/** Sends spans to a trace collector, and leaves it alone for a while after it has failed. */
export class DiagnosticOtlpExporter implements PacedExporter {
  readonly #options: TraceExporterOptions & { random?: () => number };
  readonly #retry: typeof AGENT_TRACE_RETRY_DEFAULTS;
  readonly #pending = new Set<Promise<void>>();
  /** Rises with each failure, so that those of requests sent before it are not counted again. */
  #generation = 0;
  #failures = 0;
  #retryAt = 0;
  #isProbing = false;
  readonly #closing = new AbortController();
  #authenticating: Promise<Record<string, string>> | undefined;

  constructor(options: TraceExporterOptions & { random?: () => number }) {
    this.#options = options;
    this.#retry = { ...AGENT_TRACE_RETRY_DEFAULTS, ...options.retry };
  }

  export(spans: ReadableSpan[], done: (result: ExportResult) => void): void {
    const refuse = (code: ExportCode, delayMs: number): void =>
      done({ code: 1, error: new DiagnosticExportError(code, { retryAfterMs: delayMs }) });
    if (this.#closing.signal.aborted || this.#pending.size >= maxExports) {
      refuse('export_queue_limit', queueRetryMs);
      return;
    }
    const wait = this.retryDelayMs();
    if (wait > 0 || this.#isProbing) {
      refuse('endpoint_cooldown', wait || this.#retry.initialDelayMs);
      return;
    }
    // After a failure, one request finds out whether the collector is there again.
    const isProbe = this.#failures > 0;
    if (isProbe) this.#isProbing = true;
    const settle = (result: ExportResult): void => {
      this.#pending.delete(sending);
      if (isProbe) this.#isProbing = false;
      done(result);
    };
    const sending: Promise<void> = this.#send(spans, this.#generation).then(
      () => settle({ code: 0 }),
      (error: unknown) =>
        settle({
          code: 1,
          error: error instanceof Error ? error : new Error('otlp_export_failed'),
        }),
    );
    this.#pending.add(sending);
  }

  /** Returns how long the collector should be left alone. */
  retryDelayMs(): number {
    return Math.max(0, this.#retryAt - Date.now());
  }

  /** Returns the headers that sign requests in. Concurrent callers share one call. */
  headers(): Promise<Record<string, string>> {
    this.#authenticating ??= this.#authenticate();
    return this.#authenticating;
  }

  /** Notes a failed attempt of the given generation. */
  failed(generation: number, result: { attempted: boolean; retryAfterMs?: number }): void {
    if (generation !== this.#generation || !result.attempted) return;
    this.#generation += 1;
    this.#failures = Math.min(this.#failures + 1, maxFailures);
    const { initialDelayMs, maxDelayMs, failureThreshold, cooldownMs } = this.#retry;
    const backoff = backoffDelay(Math.min(this.#failures - 1, 16), {
      firstMs: initialDelayMs,
      maxMs: maxDelayMs,
      spread: [0.8, 1.2],
      random: this.#options.random,
    });
    const delay = Math.max(
      Math.min(Math.ceil(backoff), maxDelayMs),
      result.retryAfterMs ?? 0,
      this.#failures >= failureThreshold ? cooldownMs : 0,
    );
    this.#retryAt = Date.now() + delay;
  }

  async forceFlush(): Promise<void> {
    await Promise.all(this.#pending);
  }

  async shutdown(): Promise<void> {
    this.#closing.abort();
    await this.forceFlush();
  }

  async #send(spans: readonly ReadableSpan[], generation: number): Promise<void> {
    const headers = await this.headers();
    const { ready, remainingMs } = await this.#reserve(spans);
    if (ready.length === 0) return;
    const result = await this.#request(ready, headers, remainingMs);
    if (result.delivery === 'retryable') {
      this.failed(generation, { attempted: true, retryAfterMs: result.retryAfterMs });
    } else if (generation === this.#generation) {
      this.#failures = 0;
      this.#retryAt = 0;
    }
    // The spans have arrived, or not, whatever becomes of the record.
    await this.#options.journal?.completeAttempt(ready.map(spanRef), result).catch(() => {});
    if (result.delivery === 'collector_accepted') return;
    const { delivery: kind, reason } = result;
    throw new DiagnosticExportError(reason, { ...result, kind, attempted: true });
  }

  /** Records the attempt. Spans that are settled already are left out. */
  async #reserve(
    spans: readonly ReadableSpan[],
  ): Promise<{ ready: readonly ReadableSpan[]; remainingMs: number }> {
    const unlimited = { ready: spans, remainingMs: Infinity };
    const { journal } = this.#options;
    if (!journal) return unlimited;
    const refs = spans.map(spanRef);
    try {
      const reserved = await journal.reserveAttempts(
        refs,
        () => this.#closing.signal.aborted,
        refs,
      );
      const { ready, stopped, remainingMs } = reserved;
      if (ready.length === 0 && stopped.length < refs.length) {
        throw new DiagnosticExportError('attempt_not_due', {
          retryAfterMs: this.#retry.initialDelayMs,
        });
      }
      const wanted = new Set(ready);
      return { ready: spans.filter((span) => wanted.has(spanRef(span))), remainingMs };
    } catch (error) {
      if (error instanceof DiagnosticExportError) throw error;
      const code = errorMessage(error);
      if (code === 'diagnostic_delivery_cancelled' || code === 'diagnostic_scope_inactive') {
        throw new DiagnosticExportError(code, { retryAfterMs: this.#retry.initialDelayMs });
      }
      // A full disk is no reason to keep what the collector could take.
      return unlimited;
    }
  }

  async #request(
    spans: readonly ReadableSpan[],
    headers: Record<string, string>,
    remainingMs: number,
  ): Promise<AttemptResult> {
    const { url, fetch, timeoutMs, journal } = this.#options;
    const forms = spans.map(agentTraceExportSpan);
    const body = encodeDiagnosticBatch(
      journal ? forms.map((span) => journal.exportSpan(span)) : forms,
    );
    const limitMs = Math.max(1, Math.min(timeoutMs, remainingMs));
    let response: Response | undefined;
    const request = async (signal: AbortSignal): Promise<AttemptResult> => {
      response = await fetch(url, {
        method: 'POST',
        headers: { ...headers, 'content-type': 'application/json' },
        body,
        // The headers are meant for this address only.
        redirect: 'manual',
        signal,
      });
      return readResult(response, spans.length);
    };
    try {
      return await withDeadline(limitMs, request, { signal: this.#closing.signal });
    } catch (error) {
      // It has taken the spans, although its answer does not end.
      if (response?.ok) return { delivery: 'collector_accepted' };
      const reason = error instanceof DeadlineError ? 'http_timeout' : 'network_error';
      return { delivery: 'retryable', reason, isAway: true };
    }
  }

  async #authenticate(): Promise<Record<string, string>> {
    const { signal } = this.#closing;
    const limitMs = Math.min(maxAuthenticationMs, this.#options.timeoutMs);
    try {
      return await withDeadline(limitMs, () => this.#options.getHeaders(), { signal });
    } catch (error) {
      const isLate = signal.aborted || error instanceof DeadlineError;
      throw new DiagnosticExportError(isLate ? 'authentication_timeout' : 'authentication_failed', {
        retryAfterMs: this.#retry.initialDelayMs,
      });
    } finally {
      this.#authenticating = undefined;
    }
  }
}

async function readResult(response: Response, spanCount: number): Promise<AttemptResult> {
  const { status, ok, headers } = response;
  if (!ok) {
    await response.body?.cancel();
    const reason = `http_${status}` as const;
    // The sign-in page of a network redirects every request.
    const isAway = status < 400 || awayStatuses.has(status);
    if (!isAway && status < 500 && !retryableStatuses.has(status)) {
      return { delivery: 'rejected', reason };
    }
    return { delivery: 'retryable', reason, retryAfterMs: retryAfterMs(headers), isAway };
  }
  const body = await readBoundedBody(response, maxReplyBytes).catch(() => new Uint8Array());
  const reply = parseJson(Buffer.from(body).toString());
  const partial = isRecord(reply) && isRecord(reply.partialSuccess) ? reply.partialSuccess : {};
  // A count is text in this protocol's JSON. Which spans were refused is not said, so none is repeated.
  const rejected = Number(partial.rejectedSpans ?? 0);
  if (rejected >= spanCount) return { delivery: 'rejected', reason: 'spans_rejected' };
  return {
    delivery: 'collector_accepted',
    ...(rejected > 0 && { reason: 'partial_success' }),
  };
}
