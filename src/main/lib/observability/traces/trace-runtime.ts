import { SpanKind, SpanStatusCode, trace, type Tracer, ROOT_CONTEXT } from '@opentelemetry/api';
import { resourceFromAttributes } from '@opentelemetry/resources';
import {
  AlwaysOnSampler,
  BasicTracerProvider,
  BatchSpanProcessor,
} from '@opentelemetry/sdk-trace-base';
import { waitAtMost } from '#shared/async/deadline.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { Attributes } from './attributes.ts';
import { buildHostOperationSpan, type HostOperationRecord } from './host-operations.ts';
import { NativeTraceReceiver } from './receiver/native-trace-receiver.ts';
import type { TurnInput } from './receiver/trace-turn.ts';
import { NativeRootExporter, type PacedExporter, RootSpanProcessor } from './span-pipeline.ts';
import { ROOT_SPAN_NAME } from './spans.ts';
import type { TraceScope } from './trace-scope.ts';
import type { TraceJournal } from './types.ts';

/** The limits of the ordinary pipeline, where the policy sets none. */
const exportDefaults = {
  timeoutMs: 5000,
  batchDelayMs: 1000,
  maxQueueSize: 1024,
  maxBatchSize: 128,
  maxOwnedTraces: 256,
};

/** How long the end of a runtime waits for the collector. What has not left by then is stored. */
const longestDeliveryMs = 1000;

export type TurnOperation = Omit<HostOperationRecord, 'sessionId' | 'turnId'>;

/** The trace of one running turn. */
export interface AgentTurnTrace {
  readonly traceId: string;
  /** The W3C trace context of the turn. */
  readonly traceparent: string;
  /** Adds something that the host has done for the turn. */
  record: (operation: TurnOperation) => void;
  /** Finishes the turn. Later calls do nothing. */
  end: (result: { outcome: TurnOutcome; attributes: Attributes }) => void;
}

export type TurnOutcome = 'completed' | 'failed' | 'cancelled' | 'denied';

interface RuntimeOptions {
  exporter: PacedExporter;
  journal: TraceJournal | undefined;
  /** Returns false once another scope is current. */
  isCurrent: () => boolean;
  log: CategoryLogger;
}

/** Traces the turns of one scope: builds their spans, stores them and delivers them to the collector. */
export class OtlpAgentTraceRuntime {
  readonly receiver: NativeTraceReceiver;
  readonly journal: TraceJournal | undefined;
  readonly #scope: TraceScope;
  readonly #options: RuntimeOptions;
  readonly #processor: RootSpanProcessor;
  readonly #provider: BasicTracerProvider;
  readonly #tracer: Tracer;
  readonly #openTraces = new Map<string, AgentTurnTrace>();
  #stopping: Promise<void> | undefined;

  constructor(scope: TraceScope, options: RuntimeOptions) {
    const { exporter, journal, isCurrent, log } = options;
    const limits = { ...exportDefaults, ...scope.policy.export };
    const resource = resourceFromAttributes({ 'service.name': 'nuvikwork-desktop-agent' });
    this.#scope = scope;
    this.#options = options;
    this.journal = journal;
    this.receiver = new NativeTraceReceiver({
      exporter,
      resource,
      policy: scope.policy,
      currentIdentity: isCurrent,
      journal: scope.policy.schemaVersion === 2 ? journal : undefined,
      maxDeliveryNodes: limits.maxDeliveryNodes,
      log,
    });
    const ordinary = new BatchSpanProcessor(new NativeRootExporter(exporter, this.receiver), {
      maxExportBatchSize: Math.min(limits.maxBatchSize, limits.maxQueueSize),
      maxQueueSize: limits.maxQueueSize,
      scheduledDelayMillis: limits.batchDelayMs,
      exportTimeoutMillis: limits.timeoutMs,
    });
    this.#processor = new RootSpanProcessor(ordinary, this.receiver);
    this.#provider = new BasicTracerProvider({
      resource,
      // The variables that configure an engine's tracing must not switch ours off.
      sampler: new AlwaysOnSampler(),
      spanProcessors: [this.#processor],
    });
    this.#tracer = this.#provider.getTracer('nuvikwork.desktop.agent', 'v1');
  }

  isActive(): boolean {
    return !this.#stopping && this.#options.isCurrent();
  }

  /** Opens the root of a turn. Returns undefined if no more turns can be traced now. */
  openTurn(input: TurnInput, startedAtMs: number): AgentTurnTrace | undefined {
    const { maxOwnedTraces } = { ...exportDefaults, ...this.#scope.policy.export };
    if (!this.isActive() || this.#openTraces.size >= maxOwnedTraces) return undefined;
    const ids = { sessionId: input.conversationId, turnId: input.turnId };
    const root = this.#tracer.startSpan(
      ROOT_SPAN_NAME,
      { root: true, startTime: startedAtMs, attributes: this.#describeRoot(input) },
      ROOT_CONTEXT,
    );
    const { traceId, spanId } = root.spanContext();
    const traceparent = `00-${traceId}-${spanId}-01`;
    this.receiver.openTurn(input, { traceId, rootSpanId: spanId, traceparent });
    const context = trace.setSpan(ROOT_CONTEXT, root);
    const record = (operation: TurnOperation): void => {
      const { attributes, startTime, endTime, status } = buildHostOperationSpan({
        ...operation,
        ...ids,
      });
      const span = this.#tracer.startSpan(operation.name, { startTime, attributes }, context);
      span.setStatus(status).end(endTime);
    };
    const turn: AgentTurnTrace = {
      traceId,
      traceparent,
      record,
      end: ({ outcome, attributes }) => {
        if (!this.#openTraces.delete(traceId)) return;
        const result = outcome === 'completed' ? 'succeeded' : outcome;
        record({ name: 'agent.turn.end', result });
        root.setAttributes({ ...attributes, 'nk.outcome': outcome, 'nk.execution.result': result });
        const codes = { completed: SpanStatusCode.OK, failed: SpanStatusCode.ERROR };
        const code = codes[outcome as keyof typeof codes] ?? SpanStatusCode.UNSET;
        root.setStatus({ code }).end();
        this.receiver.endTurn(traceId);
        // What the host has measured has to be stored before the turn closes. The pipeline logs failures itself.
        this.#processor.forceFlush().catch(() => {});
      },
    };
    this.#openTraces.set(traceId, turn);
    return turn;
  }

  /** Adds a span to a turn that has ended, such as the user's opinion of the answer. */
  recordAction(
    name: string,
    { traceId, spanId }: { traceId: string; spanId: string },
    attributes: Attributes,
  ): void {
    const parent = { traceId, spanId, traceFlags: 1, isRemote: true };
    const context = trace.setSpanContext(ROOT_CONTEXT, parent);
    this.#tracer.startSpan(name, { kind: SpanKind.INTERNAL, attributes }, context).end();
  }

  async readSessionDiagnostics(sessionId: string): Promise<object | undefined> {
    const stored = await this.journal?.readSession(sessionId);
    return stored && { ...stored, receiver: this.receiver.counters };
  }

  /** Stores what has not been delivered and stops. It takes no longer than an export may take. */
  stop(): Promise<void> {
    this.#stopping ??= this.#stop();
    return this.#stopping;
  }

  shutdown(): Promise<void> {
    return this.stop();
  }

  async #stop(): Promise<void> {
    const { exporter, log } = this.#options;
    const { timeoutMs } = { ...exportDefaults, ...this.#scope.policy.export };
    this.receiver.closeAdmission();
    // Turns end a moment later, when nobody listens any more.
    for (const turn of this.#openTraces.values()) {
      const attributes = { 'nk.termination.reason': 'host_shutdown' };
      turn.end({ outcome: 'cancelled', attributes });
    }
    const end = async (): Promise<void> => {
      await this.#processor.forceFlush();
      await this.receiver.stop();
      await this.#provider.shutdown();
    };
    const ending = end().catch((error: unknown) => {
      log.warn('Agent trace shutdown degraded', { error: errorMessage(error) });
    });
    await waitAtMost(longestDeliveryMs, ending);
    await exporter.shutdown().catch((error: unknown) => {
      log.warn('Agent trace exporter shutdown degraded', { error: errorMessage(error) });
    });
    await waitAtMost(timeoutMs, ending);
    this.receiver.abort();
  }

  #describeRoot({ conversationId, turnId, harnessName }: TurnInput): Attributes {
    const { identity } = this.#scope;
    return {
      'nk.telemetry.schema.version': this.#scope.policy.schemaVersion ?? 1,
      'nk.metrics.version': 1,
      'nk.telemetry.source': 'desktop',
      'gen_ai.conversation.id': conversationId,
      'nk.session.id': conversationId,
      'nk.turn.id': turnId,
      ...(harnessName && { 'nk.harness.name': harnessName }),
      'nk.identity.state': identity.state,
      ...(identity.userId !== undefined && { 'nk.user.id': identity.userId }),
      ...(identity.state === 'organization' && { 'nk.org.id': identity.orgId }),
      'nk.usage.state': 'pending',
    };
  }
}
