import type { ReadableSpan } from '@opentelemetry/sdk-trace-base';
import { NativeSpanTopology } from './span-topology.ts';
import type { TraceTurn } from './trace-turn.ts';
import type { TraceWrites } from './trace-writes.ts';

interface Options {
  /** The open turns by their trace ids. */
  turns: ReadonlyMap<string, TraceTurn>;
  limits: { maxNodesPerTrace: number; maxTraceBytes: number; maxTotalBytes: number };
  writes: TraceWrites;
}

/** Bounds the memory that the spans of open turns take. */
export class TraceMemory {
  readonly #options: Options;
  /** What the spans take that are being stored, by their trace ids. */
  readonly #admissions = new Map<string, { count: number; bytes: number }>();

  constructor(options: Options) {
    this.#options = options;
  }

  get heldBytes(): number {
    let bytes = this.#topologyBytes;
    for (const turn of this.#options.turns.values()) bytes += turn.bytes;
    for (const admitted of this.#admissions.values()) bytes += admitted.bytes;
    return bytes;
  }

  /** Keeps room for a span until the returned function is called. Returns undefined if there is none. */
  admit(turn: TraceTurn, bytes: number): (() => void) | undefined {
    const { turns, limits, writes } = this.#options;
    const { traceId } = turn.context;
    const admitted = this.#admissions.get(traceId) ?? { count: 0, bytes: 0 };
    const waiting = [...turn.nodes.values()].filter(({ exported }) => !exported).length;
    const isRefused =
      turns.get(traceId) !== turn ||
      waiting + admitted.count >= limits.maxNodesPerTrace ||
      turn.bytes + admitted.bytes + bytes > limits.maxTraceBytes ||
      this.heldBytes + bytes > limits.maxTotalBytes;
    if (isRefused) {
      writes.warn('business_queue_limit');
      return undefined;
    }
    this.#admissions.set(traceId, admitted);
    admitted.count += 1;
    admitted.bytes += bytes;
    return () => {
      admitted.count -= 1;
      admitted.bytes -= bytes;
      if (admitted.count === 0) this.#admissions.delete(traceId);
    };
  }

  /** Notes on which span another one hangs, if there is room for it. */
  rememberParent({ topology }: TraceTurn, span: ReadableSpan): void {
    const { limits, writes } = this.#options;
    const { spanId } = span.spanContext();
    const edgeBytes = NativeSpanTopology.estimatedEdgeBytes;
    const limit = limits.maxTotalBytes;
    const isFull = (): boolean =>
      this.#topologyBytes + edgeBytes > limit / 2 || this.heldBytes + edgeBytes > limit;
    if (!topology.has(spanId) && isFull()) {
      topology.isIncomplete = true;
      writes.warn('topology_edge_limit');
    } else if (!topology.add(spanId, span.parentSpanContext?.spanId)) {
      writes.warn('topology_edge_limit');
    }
  }

  clear(): void {
    this.#admissions.clear();
  }

  get #topologyBytes(): number {
    let edges = 0;
    for (const { topology } of this.#options.turns.values()) edges += topology.size;
    return edges * NativeSpanTopology.estimatedEdgeBytes;
  }
}
