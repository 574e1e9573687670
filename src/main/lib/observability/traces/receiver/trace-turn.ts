import type { ReadableSpan } from '@opentelemetry/sdk-trace-base';
import type { Attributes } from '../attributes.ts';
import { modelRequestOutcomeAttributes } from '../outcomes.ts';
import { createSpan, toMilliseconds, toStructuralSpan } from '../spans.ts';
import type { NativeTracePolicy } from '../types.ts';
import type { SpanCategory } from './engine-spans-request.ts';
import type { ModelInputCursor } from './input-cursor.ts';
import { NativeSpanTopology } from './span-topology.ts';
import { ModelUsageSummary } from './usage-summary.ts';

export const MODEL_PROXY_SCOPE = 'nuvikwork.desktop.model-proxy';
const defaultCategories: readonly SpanCategory[] = ['llm', 'tool', 'subagent', 'step'];
const defaultMaxDepth = 32;
const maxCaptureReasons = 16;
const sideCalls = new Set<unknown>(['title', 'summary', 'utility']);
const stepKinds = new Set<unknown>([
  'initial',
  'continuation',
  'retry',
  'compaction',
  'agent',
  'title',
  'summary',
  'utility',
]);

export interface TurnInput {
  /** The conversation. */
  conversationId: string;
  turnId: string;
  runtimeScopeId: string;
  harnessName?: string;
}

export interface TurnTraceContext {
  traceId: string;
  rootSpanId: string;
  /** The W3C trace context of the root. */
  traceparent: string;
}

/** A span of a turn, from its receipt until the collector has it. */
export interface TraceNode {
  span: ReadableSpan;
  anomaly: boolean;
  bytes: number;
  /** The host's own operations are always kept. */
  category?: SpanCategory | 'model.http' | 'host';
  /** Set for spans that never leave, such as an engine's own root. Their children hang on their parents. */
  excluded: boolean;
  exported: boolean;
  /** The form in which the span leaves, once its place in the trace is known. */
  projected?: ReadableSpan;
  /** True once the journal holds that form. */
  isStored: boolean;
  details: Attributes;
  exportAttributes: Attributes;
  exportOmit: readonly string[];
}

interface ResolvedParent {
  spanId: string;
  isMissingAncestor: boolean;
}

/** The spans of one turn, and the rules by which they form its trace. */
export class TraceTurn {
  readonly input: TurnInput;
  readonly context: TurnTraceContext;
  readonly policy: NativeTracePolicy;
  readonly topology = new NativeSpanTopology();
  readonly nodes = new Map<string, TraceNode>();
  /** The spans that are being stored. It is not decided yet whether others can hang on them. */
  readonly writing = new Set<string>();
  readonly summary = new ModelUsageSummary();
  readonly #nativeUsageOnly: boolean;
  readonly #stepIndexes = new Map<string, number>();
  #lastStepStartMs = -Infinity;
  #isStepOrderUnverified = false;
  expiresAt: number;
  bytes = 0;
  deliveredCount = 0;
  deliveredAnomalies = 0;
  /** The finished root, which is held back until the turn's spans are stored. */
  root: ReadableSpan | undefined;
  isRootWriting = false;
  /** False if the journal had no room for the root. */
  isRootStored = false;

  constructor(
    input: TurnInput,
    context: TurnTraceContext,
    options: { policy: NativeTracePolicy; expiresAt: number; nativeUsageOnly: boolean },
  ) {
    this.input = input;
    this.context = context;
    this.policy = { ...options.policy };
    this.expiresAt = options.expiresAt;
    this.#nativeUsageOnly = options.nativeUsageOnly;
  }

  get schemaVersion(): number {
    return this.policy.schemaVersion ?? 1;
  }

  /** Returns whether the policy asks for the span. */
  isRetained(node: TraceNode): boolean {
    const { category, span, anomaly } = node;
    if (this.#nativeUsageOnly) {
      return category === 'model.http' && span.instrumentationScope.name === MODEL_PROXY_SCOPE;
    }
    const categories = this.policy.categories ?? defaultCategories;
    if (node.excluded) return false;
    if (category === 'host' || category === 'model.http') return true;
    if (category === 'llm') return categories.includes('llm');
    const isCurrent = this.schemaVersion === 2;
    if (isCurrent && anomaly) return true;
    if (category === 'execute') return categories.includes(isCurrent ? 'tool' : 'execute');
    if (category === 'step') return isCurrent && categories.includes('step');
    return category !== undefined && categories.includes(category);
  }

  /** Numbers a step in the order of arrival. */
  numberStep(node: TraceNode): void {
    const { span } = node;
    const { spanId } = span.spanContext();
    if (node.category !== 'step' || this.#stepIndexes.has(spanId)) return;
    const startMs = toMilliseconds(span.startTime);
    if (startMs < this.#lastStepStartMs) this.#isStepOrderUnverified = true;
    this.#lastStepStartMs = Math.max(startMs, this.#lastStepStartMs);
    const index = this.#stepIndexes.size;
    this.#stepIndexes.set(spanId, index);
    const { 'nk.llm.purpose': purpose, 'nk.step.kind': kind } = span.attributes;
    const named = purpose ?? kind;
    node.exportAttributes = {
      ...node.exportAttributes,
      'nk.step.index': index,
      'nk.step.kind': stepKinds.has(named)
        ? (named as string)
        : index === 0
          ? 'initial'
          : 'continuation',
      ...(this.#isStepOrderUnverified && { 'nk.step.order': 'arrival_unverified' }),
    };
  }

  /** Reduces the quoted input of an agent's model call to what is new in it. */
  projectLlmInput(node: TraceNode, cursor: ModelInputCursor): void {
    const { attributes } = node.span;
    if (node.category !== 'llm' || attributes['nk.llm.purpose'] !== 'agent') return;
    const projection = cursor.project(node.details);
    if (!projection) return;
    Object.assign(node.exportAttributes, projection.attributes);
    node.exportOmit = [...node.exportOmit, ...projection.omit];
    if (projection.reasons.length === 0) return;
    const earlier = attributes['nk.capture.reasons'];
    const reasons = [...(Array.isArray(earlier) ? earlier : []), ...projection.reasons];
    node.exportAttributes['nk.capture.reasons'] = reasons
      .filter((reason) => typeof reason === 'string')
      .slice(0, maxCaptureReasons);
    node.exportAttributes['nk.capture.state'] = 'partial';
  }

  /** Returns the spans whose place in the trace is known. `forPersist` places the others too, as well as possible. */
  listConnected({ includeExported = false, forPersist = false } = {}): TraceNode[] {
    const wanted = [...this.nodes.values()].filter(
      (node) => (includeExported || !node.exported) && this.isRetained(node),
    );
    if (this.schemaVersion === 2) {
      return wanted.filter((node) => this.#resolveParent(node, forPersist));
    }
    const chains = wanted.flatMap((node) => this.#chainOf(node));
    return [...new Set(chains)].filter((node) => includeExported || !node.exported);
  }

  /** Returns the form in which a connected span leaves. */
  project(node: TraceNode, forPersist = false): ReadableSpan {
    const { span, category } = node;
    if (this.schemaVersion !== 2) return this.isRetained(node) ? span : toStructuralSpan(span);
    const parent = this.#resolveParent(node, forPersist)!;
    const { traceId, spanId } = span.spanContext();
    const native = span.parentSpanContext?.spanId;
    const stepIndex = category === 'step' ? undefined : this.#stepIndexes.get(parent.spanId);
    const purpose = span.attributes['nk.llm.purpose'];
    const isSideCall = category === 'llm' && sideCalls.has(purpose);
    const attributes: ReadableSpan['attributes'] = {
      ...span.attributes,
      ...node.details,
      ...(stepIndex !== undefined && {
        'nk.step.index': stepIndex,
        'nk.step.span.id': parent.spanId,
      }),
      ...(category === 'llm' && modelRequestOutcomeAttributes(span, this.topology)),
      ...node.exportAttributes,
      ...(parent.isMissingAncestor && {
        'nk.telemetry.parent_resolution': 'missing_ancestor',
        'nk.telemetry.completeness': 'partial',
      }),
      ...(native && parent.spanId !== native && { 'nk.native.parent_span.id': native }),
    };
    for (const key of node.exportOmit) delete attributes[key];
    return createSpan({
      ...span,
      name: isSideCall ? `agent.llm.${String(purpose)}` : span.name,
      attributes,
      traceId,
      spanId,
      parentSpanId: parent.spanId,
      scope: span.instrumentationScope.name,
    });
  }

  /** Forgets a span that need not be delivered any more. */
  release(node: TraceNode): void {
    const { spanId } = node.span.spanContext();
    node.exported = true;
    // The older schema finds the way to the root through the nodes themselves.
    if (this.schemaVersion !== 2 || !this.nodes.delete(spanId)) return;
    this.topology.markDelivered(spanId);
    this.bytes -= node.bytes;
  }

  releaseDelivered(node: TraceNode): void {
    this.noteUsage(node);
    this.deliveredCount += 1;
    if (node.anomaly) this.deliveredAnomalies += 1;
    this.release(node);
  }

  /** Returns the totals of the turn's model calls, also of those that are still in memory. */
  summarize(): Attributes {
    for (const node of this.nodes.values()) if (!node.exported) this.noteUsage(node);
    return this.summary.toAttributes();
  }

  noteUsage({ category, span }: TraceNode): void {
    // An engine that traces its own call has measured it already.
    const isOwnCall =
      category === 'model.http' && span.parentSpanContext?.spanId === this.context.rootSpanId;
    if (category === 'llm' || isOwnCall) this.summary.add(span.attributes);
  }

  /** Returns the nearest ancestor that leaves, or undefined while one may still arrive. */
  #resolveParent({ span }: TraceNode, forPersist: boolean): ResolvedParent | undefined {
    const { rootSpanId } = this.context;
    const seen = new Set([span.spanContext().spanId]);
    let spanId = span.parentSpanContext?.spanId;
    while (spanId !== undefined && !seen.has(spanId)) {
      if (spanId === rootSpanId) return { spanId, isMissingAncestor: false };
      seen.add(spanId);
      const node = this.nodes.get(spanId);
      if (this.topology.isDelivered(spanId) || (node && this.isRetained(node))) {
        return { spanId, isMissingAncestor: false };
      }
      const isMissing = !this.topology.has(spanId) && !this.topology.isIncomplete;
      if (!forPersist && (isMissing || this.writing.has(spanId))) return undefined;
      spanId = this.topology.parentOf(spanId);
    }
    return { spanId: rootSpanId, isMissingAncestor: true };
  }

  /** Returns the span and its ancestors, the uppermost first, if they reach the root. */
  #chainOf(start: TraceNode): TraceNode[] {
    const chain: TraceNode[] = [];
    let node: TraceNode | undefined = start;
    while (node && !node.excluded && !chain.includes(node)) {
      chain.unshift(node);
      if (chain.length > (this.policy.maxDepth ?? defaultMaxDepth)) return [];
      const parentId: string | undefined = node.span.parentSpanContext?.spanId;
      if (parentId === this.context.rootSpanId) return chain;
      node = parentId === undefined ? undefined : this.nodes.get(parentId);
    }
    return [];
  }
}
