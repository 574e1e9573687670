import { randomBytes } from 'node:crypto';
import type { ReadableSpan } from '@opentelemetry/sdk-trace-base';
import { longestTimerMs } from '#shared/async/deadline.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { Attributes } from '../attributes.ts';
import type { PacedExporter } from '../span-pipeline.ts';
import { createSpan, isAnomaly, ROOT_SPAN_NAME, toHrTime } from '../spans.ts';
import type { NativeTracePolicy, TraceJournal } from '../types.ts';
import { type EngineProcessGrant, EngineSpanEndpoint } from './engine-endpoint.ts';
import { describeEngineSpan, type EngineSpan } from './engine-spans-request.ts';
import { ModelInputCursor } from './input-cursor.ts';
import { createModelRequestTrace, type ModelRequestTrace } from './model-request.ts';
import { SpanDelivery } from './span-delivery.ts';
import { TraceMemory } from './trace-memory.ts';
import {
  MODEL_PROXY_SCOPE,
  type TraceNode,
  TraceTurn,
  type TurnInput,
  type TurnTraceContext,
} from './trace-turn.ts';
import { TraceWrites } from './trace-writes.ts';

const spanOverheadBytes = 1024;
const mebibyte = 1024 * 1024;

/** The limits that hold where the policy sets none. */
export const AGENT_NATIVE_TRACE_DEFAULTS = {
  maxRequestBytes: 2 * mebibyte,
  maxTraceBytes: 4 * mebibyte,
  maxTotalBytes: 16 * mebibyte,
  maxNodesPerTrace: 2048,
  maxTurns: 64,
  maxProcesses: 32,
  lateWindowMs: 5000,
  maxTurnAgeMs: 6 * 60 * 60 * 1000,
  exportIntervalMs: 1000,
} as const;

export const AGENT_TRACE_EXPORT_LIMITS = { maxDeliveryNodes: 64 } as const;

export interface ReceiverOptions {
  exporter: PacedExporter;
  resource: ReadableSpan['resource'];
  policy: NativeTracePolicy;
  /** Returns false once the receiver's trace scope is no longer current. */
  currentIdentity?: () => boolean;
  now?: () => number;
  /** Without a journal nothing is stored and roots are not held back. */
  journal?: TraceJournal;
  maxDeliveryNodes?: number;
  mayReplayModelSpans?: boolean;
  /** Keeps only the model requests that the host itself makes. */
  nativeUsageOnly?: boolean;
  log: CategoryLogger;
}

/** Lets one engine deliver the spans of one turn. */
export interface TurnSink {
  scope: Pick<TurnInput, 'conversationId' | 'harnessName' | 'runtimeScopeId'>;
  traceId: string;
  rootSpanId: string;
  policy: NativeTracePolicy;
  isActive: () => boolean;
  /** Returns what the engine must be told with its prompt, so that its spans join the trace. */
  bind: (mode?: 'metadata' | 'diagnostic') => { traceparent: string } | undefined;
  /** Returns the HTTP status that answers the delivery. */
  accept: (span: EngineSpan, isStillValid?: () => boolean) => Promise<200 | 503>;
}

/**
 * Collects the spans of turns: those that engines send to it, and the host's own. It stores them in the journal,
 * delivers them and holds each turn's root back until the turn is complete.
 */
export class NativeTraceReceiver {
  readonly #options: ReceiverOptions;
  readonly #now: () => number;
  readonly #turns = new Map<string, TraceTurn>();
  /** The traces of closed turns that are still being written. */
  readonly #retiring = new Set<string>();
  readonly #cursors = new Map<string, ModelInputCursor>();
  readonly #unsubscribe: (() => void) | undefined;
  readonly #endpoint: EngineSpanEndpoint;
  readonly #writes: TraceWrites;
  readonly #memory: TraceMemory;
  readonly #delivery: SpanDelivery;
  #flushing: Promise<void> | undefined;
  #timer: NodeJS.Timeout | undefined;
  #timerAt = Infinity;
  #isClosing = false;
  #isClosed = false;

  constructor(options: ReceiverOptions) {
    this.#options = options;
    this.#now = options.now ?? Date.now;
    this.#writes = new TraceWrites(options.log);
    this.#memory = new TraceMemory({
      turns: this.#turns,
      limits: {
        maxNodesPerTrace: this.#limit('maxNodesPerTrace'),
        maxTraceBytes: this.#limit('maxTraceBytes'),
        maxTotalBytes: this.#limit('maxTotalBytes'),
      },
      writes: this.#writes,
    });
    this.#delivery = new SpanDelivery({
      exporter: options.exporter,
      journal: options.journal,
      maxNodes: options.maxDeliveryNodes ?? AGENT_TRACE_EXPORT_LIMITS.maxDeliveryNodes,
      replayIntervalMs: this.#limit('exportIntervalMs'),
      mayReplayModelSpans: options.mayReplayModelSpans,
      isActive: () => this.#isActive,
      now: this.#now,
      writes: this.#writes,
    });
    this.#endpoint = new EngineSpanEndpoint({
      accept: (span) => this.#acceptFromEngine(span),
      maxRequestBytes: this.#limit('maxRequestBytes'),
      now: this.#now,
      onError: (counter) => this.#writes.count(counter),
    });
    const { journal } = options;
    journal?.setExternalMemoryUsage(
      (traceId) => (traceId ? (this.#turns.get(traceId)?.bytes ?? 0) : this.#memory.heldBytes),
      (traceId) => this.#turns.has(traceId) || this.#retiring.has(traceId),
    );
    this.#unsubscribe = journal?.onChange(() => this.schedule());
  }

  get #isActive(): boolean {
    return !this.#isClosed && (this.#options.currentIdentity?.() ?? true);
  }

  /** Counts what went wrong, for the diagnostic package. */
  get counters(): TraceWrites['counters'] {
    return this.#writes.counters;
  }

  /** Starts the endpoint for engines once and returns its URL. */
  listen(): Promise<string> {
    return this.#endpoint.listen();
  }

  /** Lets an engine process send spans. Returns undefined if too many processes do already. */
  async openProcess(): Promise<EngineProcessGrant | undefined> {
    if (this.#isClosing || !this.#isActive) return undefined;
    return this.#endpoint.grant({
      maxProcesses: this.#limit('maxProcesses'),
      lateWindowMs: this.#limit('lateWindowMs'),
      schemaVersion: this.#options.policy.schemaVersion,
    });
  }

  /** Opens a turn for the spans that belong to its root. Returns false if there is no room for it. */
  openTurn(input: TurnInput, context: TurnTraceContext): boolean {
    const { journal, policy, nativeUsageOnly = false } = this.#options;
    if (this.#isClosing || !this.#isActive || this.#turns.size >= this.#limit('maxTurns')) {
      return false;
    }
    const expiresAt = this.#now() + this.#limit('maxTurnAgeMs');
    const { traceId, rootSpanId } = context;
    this.#turns.set(traceId, new TraceTurn(input, context, { policy, expiresAt, nativeUsageOnly }));
    if (journal) {
      const { conversationId, turnId } = input;
      void this.#writes.track(journal.registerRoot(traceId, rootSpanId, conversationId, turnId));
    }
    this.schedule();
    return true;
  }

  turnSink(context: TurnTraceContext): TurnSink | undefined {
    const { traceId, rootSpanId, traceparent } = context;
    const turn = this.#turns.get(traceId);
    const isSame =
      turn?.context.rootSpanId === rootSpanId && turn.context.traceparent === traceparent;
    if (!isSame || !this.#isActive) return undefined;
    const { conversationId, harnessName, runtimeScopeId } = turn.input;
    const isActive = (): boolean => this.#isOpen(turn);
    return {
      scope: { conversationId, harnessName, runtimeScopeId },
      traceId,
      rootSpanId,
      policy: turn.policy,
      isActive,
      bind: (mode) => {
        if (!isActive()) return undefined;
        if (mode === 'metadata') turn.policy.captureMode = 'metadata';
        return { traceparent };
      },
      accept: async (span, isStillValid = () => true) => {
        if (span.traceId !== traceId) return 200;
        return this.#acceptNativeSpan(turn, span, () => isActive() && isStillValid());
      },
    };
  }

  /** Follows a model request that the host makes for a turn. Returns undefined if it belongs to no open turn. */
  modelRequest(request: {
    traceparent?: string;
    sessionId: string;
    turnId: string;
    runtimeScopeId: string;
    body?: Uint8Array | string;
    isAuxiliary?: boolean;
  }): ModelRequestTrace | undefined {
    if (this.#isClosing || !this.#isActive) return undefined;
    const { traceparent, sessionId, turnId, runtimeScopeId } = request;
    const given = traceparent === undefined ? undefined : parseTraceparent(traceparent);
    if (traceparent !== undefined && !given) return undefined;
    const isOurs = given && (this.#turns.has(given.traceId) || this.#retiring.has(given.traceId));
    const matches = [...this.#turns.values()].filter(
      ({ input, schemaVersion, context }) =>
        input.conversationId === sessionId &&
        input.turnId === turnId &&
        input.runtimeScopeId === runtimeScopeId &&
        schemaVersion === 2 &&
        // Some engines trace their requests under ids of their own, which say nothing about the turn.
        (!isOurs || context.traceId === given.traceId),
    );
    const [turn] = matches;
    if (!turn || matches.length > 1) return undefined;
    const { traceId, rootSpanId } = turn.context;
    const hasOwnParent = isOurs && !this.#options.nativeUsageOnly;
    const parentSpanId = hasOwnParent ? given.spanId : rootSpanId;
    return createModelRequestTrace({
      ...request,
      now: this.#now,
      onEnd: ({ startMs, endMs, attributes, status }) => {
        const span = createSpan({
          // The engine's own span already stands for the call.
          name:
            parentSpanId !== rootSpanId
              ? 'agent.model.http'
              : request.isAuxiliary
                ? 'agent.llm.utility'
                : 'agent.llm',
          kind: 2,
          traceId,
          spanId: randomBytes(8).toString('hex'),
          parentSpanId,
          scope: MODEL_PROXY_SCOPE,
          resource: this.#options.resource,
          attributes: { ...describeTurn(turn), ...attributes },
          startTime: toHrTime(startMs),
          endTime: toHrTime(endMs),
          status,
        });
        if (attributes['nk.execution.result'] === 'timed_out') {
          turn.topology.noteTimedOutRequest(parentSpanId);
        }
        void this.#writes.track(this.#acceptLocalSpan(turn, span, 'model.http'));
      },
    });
  }

  /** Leaves the turn open only for spans that are late. */
  endTurn(traceId: string): void {
    const turn = this.#turns.get(traceId);
    if (turn) turn.expiresAt = Math.min(turn.expiresAt, this.#now() + this.#limit('lateWindowMs'));
    this.schedule();
  }

  canDeferRoot(root: ReadableSpan): boolean {
    return this.#findTurnOfRoot(root) !== undefined;
  }

  /** Takes over a turn's root. Returns false if the root has to go the ordinary way. */
  async deferRoot(root: ReadableSpan): Promise<boolean> {
    const turn = this.#findTurnOfRoot(root);
    if (!turn) return false;
    await this.#delivery.holdRoot(turn, root);
    const isGone = this.#turns.get(turn.context.traceId) !== turn;
    if (isGone && !this.#isClosed) await this.#delivery.finalizeRoot(turn, 'late_window_closed');
    this.schedule();
    return true;
  }

  /** Takes over a span of the ordinary pipeline: a root, or an operation of the host. */
  async takeSpan(span: ReadableSpan): Promise<boolean> {
    if (span.name === ROOT_SPAN_NAME) return this.deferRoot(span);
    const turn = this.#turns.get(span.spanContext().traceId);
    if (!turn && this.#options.journal && this.#isActive) {
      // It belongs to a turn that has closed. If the journal does not know that turn, this throws.
      await this.#delivery.storeFinished(span);
      return true;
    }
    return turn?.schemaVersion === 2 && this.#acceptLocalSpan(turn, span, 'host');
  }

  /** Stores and delivers what is ready. A call during a run returns that run. */
  forceFlush(): Promise<void> {
    this.#flushing ??= this.#flush().finally(() => {
      this.#flushing = undefined;
      this.#scheduleNext();
    });
    return this.#flushing;
  }

  /** Flushes within `delay` milliseconds. An earlier timer is kept. */
  schedule(delay = this.#limit('exportIntervalMs')): void {
    if (this.#isClosing || !this.#isActive) return;
    const wait = Math.min(Math.max(1, Math.ceil(delay)), longestTimerMs);
    const at = this.#now() + wait;
    if (this.#timer && this.#timerAt <= at) return;
    clearTimeout(this.#timer);
    this.#timerAt = at;
    this.#timer = setTimeout(() => {
      this.#timer = undefined;
      this.forceFlush().catch(() => this.#writes.count('flush_failed'));
    }, wait);
    this.#timer.unref();
  }

  /** Refuses new spans from now on. */
  closeAdmission(): void {
    this.#isClosing = true;
    this.#endpoint.refuse();
    clearTimeout(this.#timer);
  }

  /** Stores what has not been delivered, so that the next start can deliver it. */
  async stop(): Promise<void> {
    this.closeAdmission();
    await this.forceFlush();
    for (const turn of this.#turns.values()) {
      if (turn.schemaVersion !== 2) continue;
      await this.#writes.track(this.#closeTurn(turn, 'host_shutdown'), 'flush_failed');
    }
    await this.#writes.settle();
    await this.#options.journal?.flush();
    await this.#release();
  }

  /** Drops everything that is not stored yet. */
  abort(): void {
    this.closeAdmission();
    void this.#release();
    this.#options.journal?.close();
  }

  /** Returns false if the span should have been stored but could not be. */
  async #acceptFromEngine(span: EngineSpan): Promise<boolean> {
    const turn = this.#turns.get(span.traceId);
    const sink = turn && this.turnSink(turn.context);
    return !sink || (await sink.accept(span)) === 200;
  }

  async #acceptNativeSpan(
    turn: TraceTurn,
    received: EngineSpan,
    isValid: () => boolean,
  ): Promise<200 | 503> {
    if (!isValid()) return 503;
    const { spanId, parentSpanId, traceId } = received;
    if (turn.nodes.has(spanId) || turn.topology.isDelivered(spanId)) return 200;
    const takesContent = turn.policy.captureMode === 'diagnostic';
    const { category, attributes, details } = describeEngineSpan(received, takesContent);
    const span = createSpan({
      name: category ? `agent.${category}` : received.name,
      traceId,
      spanId,
      parentSpanId,
      scope: 'nuvikwork.engine',
      resource: this.#options.resource,
      attributes: { ...describeTurn(turn), ...attributes },
      startTime: toNanoHrTime(received.startTimeUnixNano),
      endTime: toNanoHrTime(received.endTimeUnixNano),
      status: { code: received.status.code === 2 ? 2 : received.status.code === 1 ? 1 : 0 },
    });
    const node = createNode(span, category, details);
    // The host has opened the root of this turn itself.
    node.excluded = received.name === ROOT_SPAN_NAME;
    const isAccepted = await this.#accept(turn, node, isValid);
    return isAccepted === 'refused' ? 503 : 200;
  }

  /** Returns false if the span has neither been stored nor joined its turn. */
  async #acceptLocalSpan(
    turn: TraceTurn,
    span: ReadableSpan,
    category: 'model.http' | 'host',
  ): Promise<boolean> {
    const { journal } = this.#options;
    if (!journal || !this.#isActive) return false;
    const node = createNode(span, category);
    const isHere = (): boolean => this.#turns.get(turn.context.traceId) === turn;
    const result = await this.#accept(turn, node, isHere);
    const { traceId } = turn.context;
    if (result === 'late') await this.#writes.ifPossible(journal.gap(traceId, 'late_http_span'));
    return node.isStored || result === 'accepted' || result === 'known';
  }

  /** Stores a span and adds it to its turn, if the turn is still there when it has been stored. */
  async #accept(
    turn: TraceTurn,
    node: TraceNode,
    isValid: () => boolean,
  ): Promise<'accepted' | 'known' | 'refused' | 'late'> {
    const { journal } = this.#options;
    // At the end the host still hands over what it has measured.
    const isShut = this.#isClosing && node.category !== 'host';
    const release = isShut ? undefined : this.#memory.admit(turn, node.bytes);
    if (!release) return 'refused';
    const { spanId } = node.span.spanContext();
    turn.writing.add(spanId);
    try {
      this.#memory.rememberParent(turn, node.span);
      const isBelowRoot = node.span.parentSpanContext?.spanId === turn.context.rootSpanId;
      const isLocal = node.category === 'host' || node.category === 'model.http';
      const isRetained = journal && turn.isRetained(node);
      if (isRetained && isLocal && isBelowRoot) {
        // Its place is known, so that it survives a crash from now on.
        await this.#delivery.storeProjected(turn, [node]);
      } else if (isRetained) {
        const appending = journal.append(node.span, node.details, node.anomaly);
        const stored = await this.#writes.ifPossible(appending);
        if (stored?.conflict || !this.#isActive) return 'known';
      }
      if (!isValid()) return 'late';
      turn.numberStep(node);
      turn.projectLlmInput(node, this.#cursorOf(turn));
      // Other spans only say how those that leave hang together. The older schema needs them for its chains.
      if (turn.isRetained(node) || turn.schemaVersion !== 2) {
        turn.nodes.set(spanId, node);
        turn.bytes += node.bytes;
      }
      this.schedule();
      return 'accepted';
    } finally {
      turn.writing.delete(spanId);
      release();
    }
  }

  async #flush(): Promise<void> {
    await this.#writes.settle();
    if (!this.#isActive) return;
    for (const turn of this.#turns.values()) {
      if (turn.expiresAt <= this.#now())
        await this.#writes.track(this.#closeTurn(turn), 'flush_failed');
    }
    await this.#writes.settle();
    for (const turn of this.#turns.values()) await this.#delivery.exportReady(turn);
    await this.#delivery.replayPending(new Set(this.#turns.keys()));
  }

  async #closeTurn(turn: TraceTurn, reason?: string): Promise<void> {
    const { traceId } = turn.context;
    if (this.#turns.get(traceId) !== turn) return;
    if (!this.#options.journal) await this.#delivery.exportReady(turn);
    this.#retiring.add(traceId);
    this.#turns.delete(traceId);
    try {
      await this.#delivery.persistRemaining(turn);
      // A root that is being written right now is finished by its writer.
      if (!turn.isRootWriting) await this.#delivery.finalizeRoot(turn, reason);
    } finally {
      this.#retiring.delete(traceId);
      const isLast = ![...this.#turns.values()].some(
        ({ input }) => input.conversationId === turn.input.conversationId,
      );
      if (isLast) this.#cursors.delete(turn.input.conversationId);
    }
  }

  #findTurnOfRoot(root: ReadableSpan): TraceTurn | undefined {
    const { traceId, spanId } = root.spanContext();
    const turn = this.#turns.get(traceId);
    const isRoot = root.name === ROOT_SPAN_NAME && turn?.context.rootSpanId === spanId;
    const isHeld = isRoot && turn.schemaVersion === 2 && this.#options.journal && this.#isActive;
    return isHeld ? turn : undefined;
  }

  #isOpen(turn: TraceTurn): boolean {
    const { traceId } = turn.context;
    return (
      !this.#isClosing &&
      this.#isActive &&
      this.#turns.get(traceId) === turn &&
      turn.expiresAt > this.#now()
    );
  }

  #cursorOf({ input: { conversationId } }: TraceTurn): ModelInputCursor {
    const cursor = this.#cursors.get(conversationId) ?? new ModelInputCursor();
    this.#cursors.set(conversationId, cursor);
    return cursor;
  }

  #scheduleNext(): void {
    if (this.#isClosing || !this.#isActive) return;
    const now = this.#now();
    const interval = this.#limit('exportIntervalMs');
    const times: number[] = [];
    for (const turn of this.#turns.values()) times.push(now + interval, turn.expiresAt);
    const isBusy = this.#writes.runningCount + this.#retiring.size + this.#endpoint.requests > 0;
    if (isBusy) times.push(now + interval);
    const replayAt = this.#delivery.nextReplayAt(new Set(this.#turns.keys()));
    if (replayAt !== undefined) times.push(replayAt);
    const next = Math.min(...times);
    if (next < Infinity) this.schedule(next - now);
  }

  async #release(): Promise<void> {
    this.#isClosed = true;
    this.#unsubscribe?.();
    clearTimeout(this.#timer);
    for (const held of [this.#turns, this.#retiring, this.#cursors, this.#memory]) held.clear();
    await this.#endpoint.close();
  }

  #limit(name: keyof typeof AGENT_NATIVE_TRACE_DEFAULTS): number {
    return this.#options.policy[name] ?? AGENT_NATIVE_TRACE_DEFAULTS[name];
  }
}

function parseTraceparent(text: string): { traceId: string; spanId: string } | undefined {
  const [, traceId, spanId] =
    /^[0-9a-f]{2}-([0-9a-f]{32})-([0-9a-f]{16})-[0-9a-f]{2}$/.exec(text) ?? [];
  const isValid = traceId && spanId && !/^0+$/.test(traceId) && !/^0+$/.test(spanId);
  return isValid ? { traceId, spanId } : undefined;
}

function createNode(
  span: ReadableSpan,
  category: TraceNode['category'],
  details: Attributes = {},
): TraceNode {
  const bytes = JSON.stringify([span.attributes, details]).length + spanOverheadBytes;
  return {
    span,
    anomaly: isAnomaly(span),
    bytes,
    category,
    excluded: false,
    exported: false,
    isStored: false,
    details,
    exportAttributes: {},
    exportOmit: [],
  };
}

function describeTurn({ input }: TraceTurn): Attributes {
  const { conversationId, turnId, harnessName } = input;
  return {
    'nk.telemetry.schema.version': 2,
    'gen_ai.conversation.id': conversationId,
    'nk.session.id': conversationId,
    'nk.turn.id': turnId,
    ...(harnessName && { 'nk.harness.name': harnessName }),
  };
}

function toNanoHrTime(nanoseconds: bigint): [number, number] {
  return [Number(nanoseconds / 1_000_000_000n), Number(nanoseconds % 1_000_000_000n)];
}
