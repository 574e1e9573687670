import type { ReadableSpan } from '@opentelemetry/sdk-trace-base';
import { errorMessage } from '#shared/errors.ts';
import { DUPLICATE_ROOT, exportSpans, type PacedExporter } from '../span-pipeline.ts';
import { isAnomaly } from '../spans.ts';
import { spanRef, type TraceJournal } from '../types.ts';
import type { TraceNode, TraceTurn } from './trace-turn.ts';
import type { TraceWrites } from './trace-writes.ts';

interface Options {
  exporter: PacedExporter;
  /** Without a journal nothing is stored. */
  journal?: TraceJournal;
  /** How many spans leave together. */
  maxNodes: number;
  /** How long the journal rests after a replay that was not complete. */
  replayIntervalMs: number;
  mayReplayModelSpans?: boolean;
  isActive: () => boolean;
  now: () => number;
  writes: TraceWrites;
}

/** Stores the finished spans of turns in the journal, and gives them to the collector. */
export class SpanDelivery {
  readonly #options: Options;
  #replayAt = 0;

  constructor(options: Options) {
    this.#options = options;
  }

  /** Returns when something in the journal can be delivered, or undefined if nothing waits. */
  nextReplayAt(openTraceIds: ReadonlySet<string>): number | undefined {
    const { journal, exporter, now } = this.#options;
    const due = journal?.nextPendingAt(openTraceIds);
    if (due === undefined) return undefined;
    return Math.max(due, this.#replayAt, now() + exporter.retryDelayMs());
  }

  /** Stores and delivers the finished spans of an open turn. What the collector does not take stays. */
  async exportReady(turn: TraceTurn): Promise<void> {
    const { exporter, journal, maxNodes, isActive } = this.#options;
    const nodes = turn.listConnected().slice(0, maxNodes);
    // After a crash, the next start delivers what has been stored in its final form.
    await this.storeProjected(
      turn,
      nodes.filter(({ isStored }) => !isStored),
    );
    if (nodes.length === 0 || exporter.retryDelayMs() > 0 || !isActive()) return;
    let ready = nodes;
    const stored = nodes.filter(({ isStored }) => isStored);
    if (journal && stored.length > 0) {
      const refs = await journal.selectDelivery(stored.map(({ span }) => spanRef(span)));
      ready = nodes.filter((node) => !node.isStored || refs.ready.includes(spanRef(node.span)));
      for (const node of stored) {
        if (refs.stopped.includes(spanRef(node.span))) turn.release(node);
      }
    }
    if (ready.length === 0 || !isActive()) return;
    const spans = ready.map((node) => node.projected!);
    if (await exportSpans(exporter, spans)) return;
    for (const node of ready) turn.releaseDelivered(node);
  }

  /** Stores spans in the form in which they leave, as far as the disk allows it. */
  async storeProjected(
    turn: TraceTurn,
    nodes: readonly TraceNode[],
    forPersist = false,
  ): Promise<void> {
    const { journal, writes } = this.#options;
    for (const node of nodes) {
      const projected = turn.project(node, forPersist);
      node.projected = projected;
      const storing = journal?.project(projected).then(() => true);
      node.isStored = (storing && (await writes.ifPossible(storing))) ?? false;
    }
    const refs = nodes.filter(({ isStored }) => isStored).map(({ span }) => spanRef(span));
    if (journal && refs.length > 0) await writes.ifPossible(journal.mark(refs, 'pending'));
  }

  /** Journals the spans of a turn that have not been delivered, in the form in which they will leave. */
  persistRemaining(turn: TraceTurn): Promise<void> {
    const { journal, writes } = this.#options;
    if (!journal) return Promise.resolve();
    return writes.track(this.#persistRemaining(turn), 'pending_projection_failed');
  }

  /** Delivers what earlier runs and closed turns have left in the journal. */
  async replayPending(openTraceIds: ReadonlySet<string>): Promise<void> {
    const { exporter, journal, maxNodes, mayReplayModelSpans = true, now } = this.#options;
    if (!journal || exporter.retryDelayMs() > 0 || this.#replayAt > now()) return;
    // A journal that cannot be read must not be asked again at once.
    this.#replayAt = now() + this.#options.replayIntervalMs;
    const due = await journal.readDue(openTraceIds, maxNodes);
    const spans = due.filter(({ name }) => mayReplayModelSpans || !name.startsWith('agent.llm'));
    if (spans.length === 0 || !this.#options.isActive()) return;
    if (!(await exportSpans(exporter, spans))) this.#replayAt = 0;
  }

  /** Stores a span in its final form. Only a root may change again, when the totals of its turn are known. */
  async storeFinished(span: ReadableSpan): Promise<void> {
    const journal = this.#options.journal!;
    const { ref, conflict } = await journal.append(span, {}, isAnomaly(span));
    if (conflict) throw new Error(DUPLICATE_ROOT);
    await journal.project(span);
    await journal.mark([ref], 'pending');
  }

  /** Stores the root of a turn, which is held back from now on. Throws if the journal refuses it for good. */
  async holdRoot(turn: TraceTurn, root: ReadableSpan): Promise<void> {
    turn.root = root;
    turn.isRootWriting = true;
    try {
      await this.storeFinished(root);
      turn.isRootStored = true;
    } catch (error) {
      if (!isCapacityFailure(error)) {
        turn.root = undefined;
        throw error;
      }
      this.#options.writes.warn('root_persist_failed');
      root.attributes['nk.telemetry.completeness'] = 'partial';
    } finally {
      turn.isRootWriting = false;
    }
  }

  /** Completes the root with the turn's totals and lets it leave. */
  async finalizeRoot(turn: TraceTurn, reason?: string): Promise<void> {
    const { journal, exporter } = this.#options;
    const { root, context, topology } = turn;
    if (!root) {
      await journal?.gap(context.traceId, 'root_missing');
      await journal?.endRoot(context.traceId);
      return;
    }
    Object.assign(root.attributes, turn.summarize(), {
      ...(topology.isIncomplete && { 'nk.telemetry.completeness': 'partial' }),
      ...(reason && { 'nk.telemetry.reasons': [reason] }),
    });
    turn.root = undefined;
    const isStored = turn.isRootStored && (await this.#storeFinalRoot(root, reason));
    if (!isStored) await exportSpans(exporter, [root]);
    await journal?.endRoot(context.traceId);
  }

  async #persistRemaining(turn: TraceTurn): Promise<void> {
    const waiting = turn.listConnected({ forPersist: true }).filter(({ isStored }) => !isStored);
    await this.storeProjected(turn, waiting, true);
    const unstored = waiting.filter(({ isStored }) => !isStored);
    if (unstored.length === 0) return;
    const error = await exportSpans(
      this.#options.exporter,
      unstored.map(({ projected }) => projected!),
    );
    if (error) throw error;
  }

  async #storeFinalRoot(root: ReadableSpan, reason?: string): Promise<boolean> {
    const { journal, writes } = this.#options;
    try {
      await journal!.project(root);
      await journal!.mark([spanRef(root)], 'pending', true, reason);
      return true;
    } catch {
      writes.warn('root_persist_failed');
      return false;
    }
  }
}

const capacityFailures = new Set([
  'diagnostic_quota_exceeded',
  'diagnostic_queue_limit',
  'diagnostic_root_limit',
  'diagnostic_root_unknown',
  'diagnostic_storage_cooldown',
]);

function isCapacityFailure(error: unknown): boolean {
  return capacityFailures.has(errorMessage(error));
}
