import type { ReadableSpan } from '@opentelemetry/sdk-trace-base';

/** Remembers how the spans of a trace hang together, also of those that are no longer in memory. */
export class NativeSpanTopology {
  /** The memory that one edge takes. */
  static readonly estimatedEdgeBytes = 160;
  /** True if an edge is missing because there was no room for it. */
  isIncomplete = false;
  readonly #parents = new Map<string, string | undefined>();
  readonly #delivered = new Set<string>();
  readonly #timedOut = new Set<string | undefined>();

  get size(): number {
    return this.#parents.size;
  }

  has(spanId: string): boolean {
    return this.#parents.has(spanId);
  }

  parentOf(spanId: string): string | undefined {
    return this.#parents.get(spanId);
  }

  /** Returns false for a span that hangs on itself or has another parent already. */
  add(spanId: string, parentId: string | undefined): boolean {
    if (spanId === parentId) return false;
    if (this.#parents.has(spanId)) return this.#parents.get(spanId) === parentId;
    this.#parents.set(spanId, parentId);
    return true;
  }

  markDelivered(spanId: string): void {
    this.#delivered.add(spanId);
  }

  isDelivered(spanId: string): boolean {
    return this.#delivered.has(spanId);
  }

  /** Notes that a request which belongs to the span took too long. */
  noteTimedOutRequest(spanId: string | undefined): void {
    this.#timedOut.add(spanId);
  }

  modelRequestTimedOut(span: object): boolean {
    return this.#timedOut.has((span as ReadableSpan).spanContext().spanId);
  }
}
