import type { ReadableSpan, SpanExporter, SpanProcessor } from '@opentelemetry/sdk-trace-base';
import { errorMessage, errorName } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { detachSpan, ROOT_SPAN_NAME } from './spans.ts';
import type { NativeTraceReceiver } from './receiver/native-trace-receiver.ts';

type ExportResult = Parameters<Parameters<SpanExporter['export']>[1]>[0];

/** The failure of a root that the journal holds already. */
export const DUPLICATE_ROOT = 'duplicate_root_conflict';
const maxPendingRoots = 128;
const succeeded = 0;
const failed = 1;

type Roots = Pick<NativeTraceReceiver, 'canDeferRoot' | 'deferRoot'>;

/** Holds back the roots of turns until the receiver has the spans of the engine. */
export class RootSpanProcessor implements SpanProcessor {
  readonly #ordinary: SpanProcessor;
  readonly #receiver: Roots;
  readonly #pending = new Set<Promise<void>>();
  #isClosed = false;

  constructor(ordinary: SpanProcessor, receiver: Roots) {
    this.#ordinary = ordinary;
    this.#receiver = receiver;
  }

  onStart(...start: Parameters<SpanProcessor['onStart']>): void {
    if (!this.#isClosed) this.#ordinary.onStart(...start);
  }

  onEnd(span: ReadableSpan): void {
    if (this.#isClosed) return;
    const isHeld =
      span.name === ROOT_SPAN_NAME &&
      span.attributes['nk.telemetry.schema.version'] === 2 &&
      this.#pending.size < maxPendingRoots &&
      this.#receiver.canDeferRoot(span);
    if (!isHeld) {
      this.#ordinary.onEnd(span);
      return;
    }
    const offer = this.#offer(detachSpan(span)).finally(() => this.#pending.delete(offer));
    this.#pending.add(offer);
  }

  async forceFlush(): Promise<void> {
    await Promise.all(this.#pending);
    await this.#ordinary.forceFlush();
  }

  async shutdown(): Promise<void> {
    this.#isClosed = true;
    await this.forceFlush();
    await this.#ordinary.shutdown();
  }

  async #offer(root: ReadableSpan): Promise<void> {
    const isTaken = await this.#receiver.deferRoot(root).catch(isStoredAlready);
    if (!isTaken) this.#ordinary.onEnd(root);
  }
}

/** Offers the spans of the ordinary pipeline to the receiver, which stores them, and exports the others. */
export class NativeRootExporter implements SpanExporter {
  readonly #fallback: SpanExporter;
  readonly #native: { takeSpan: (span: ReadableSpan) => Promise<boolean> };

  constructor(fallback: SpanExporter, native: Pick<NativeTraceReceiver, 'takeSpan'>) {
    this.#fallback = fallback;
    this.#native = native;
  }

  export(spans: ReadableSpan[], done: (result: ExportResult) => void): void {
    this.#takeEach(spans).then(
      (rest) => {
        if (rest.length === 0) done({ code: succeeded });
        else this.#fallback.export(rest, done);
      },
      () => done({ code: failed, error: new Error('root_persist_failed') }),
    );
  }

  async forceFlush(): Promise<void> {
    await this.#fallback.forceFlush?.();
  }

  shutdown(): Promise<void> {
    return this.#fallback.shutdown();
  }

  async #takeEach(spans: readonly ReadableSpan[]): Promise<ReadableSpan[]> {
    const rest: ReadableSpan[] = [];
    for (const span of spans) {
      if (await this.#native.takeSpan(span).catch(isStoredAlready)) continue;
      const isPending = span.attributes['nk.usage.state'] === 'pending';
      rest.push(isPending ? withAttributes(span, { 'nk.usage.state': 'unavailable' }) : span);
    }
    return rest;
  }
}

/** An exporter that knows how long its collector wants to be left alone. */
export interface PacedExporter extends SpanExporter {
  retryDelayMs: () => number;
}

/** Logs every export, without what the spans say. */
export class ObservableAgentTraceExporter implements PacedExporter {
  readonly #delegate: PacedExporter;
  readonly #endpoint: { source: string };
  readonly #log: CategoryLogger;

  constructor(delegate: PacedExporter, endpoint: { source: string }, log: CategoryLogger) {
    this.#delegate = delegate;
    this.#endpoint = endpoint;
    this.#log = log;
  }

  export(spans: ReadableSpan[], done: (result: ExportResult) => void): void {
    const log = this.#log;
    const startedAt = Date.now();
    const facts = { source: this.#endpoint.source, spanCount: spans.length };
    log.debug('Agent trace OTLP export started', facts);
    this.#delegate.export(spans, (result) => {
      const timed = { ...facts, durationMs: Date.now() - startedAt };
      if (result.code === succeeded) {
        log.info('Agent trace OTLP export succeeded', timed);
      } else {
        // An attempt that never left says nothing about the collector.
        const wasAttempted = (result.error as { attempted?: boolean } | undefined)?.attempted;
        const level = wasAttempted === false ? 'debug' : 'warn';
        const errorClass = result.error ? errorName(result.error) : 'UnknownError';
        log[level]('Agent trace OTLP export failed', { ...timed, error: errorClass });
      }
      done(result);
    });
  }

  retryDelayMs(): number {
    return this.#delegate.retryDelayMs();
  }

  async forceFlush(): Promise<void> {
    await this.#delegate.forceFlush?.();
  }

  shutdown(): Promise<void> {
    return this.#delegate.shutdown();
  }
}

/** Exports the spans and returns the error, if there is one. */
export function exportSpans(
  exporter: SpanExporter,
  spans: ReadableSpan[],
): Promise<Error | undefined> {
  return new Promise((resolve) => {
    exporter.export(spans, ({ code, error }) => {
      resolve(code === succeeded ? undefined : (error ?? new Error('otlp_export_failed')));
    });
  });
}

/** A span that cannot be stored leaves directly, unless its record is there already. */
function isStoredAlready(error: unknown): boolean {
  return errorMessage(error) === DUPLICATE_ROOT;
}

function withAttributes(span: ReadableSpan, more: ReadableSpan['attributes']): ReadableSpan {
  return { ...detachSpan(span), attributes: { ...span.attributes, ...more } };
}
