import type { PageNodeKind } from '#shared/voice/observations.ts';

export type NodeKind = PageNodeKind | 'gateway_response';

export interface VoiceNode {
  kind: NodeKind;
  clock: 'renderer' | 'main';
  observedAtMs: number;
  seq: number;
  [field: string]: unknown;
}

/** One node of these stands for all, and is not logged each time. */
const aggregateKinds = new Set<NodeKind>(['meter', 'gateway_response']);

/** Explain how an attempt went. Other nodes make room for them. */
const criticalKinds = new Set<NodeKind>([
  'media_prepare_failed',
  'media_ready',
  'media_failed',
  'task_finished',
  'cleanup',
  'attempt_finished',
]);

const maxNodes = 64;

/** What was observed of one attempt, within a limit. */
export class AttemptNodes {
  readonly #nodes: VoiceNode[] = [];
  /** How many nodes were left out, here or by the page. */
  dropped = 0;

  get all(): readonly VoiceNode[] {
    return this.#nodes;
  }

  get aggregates(): VoiceNode[] {
    return this.#nodes.filter(({ kind }) => aggregateKinds.has(kind));
  }

  /** Adds a node, or updates the one that stands for its kind. Returns whether the node deserves a line in the log. */
  add(node: VoiceNode): boolean {
    const nodes = this.#nodes;
    const isAggregate = aggregateKinds.has(node.kind);
    const isCritical = criticalKinds.has(node.kind);
    const position = nodes.findIndex(
      (each) =>
        (isAggregate || isCritical) &&
        each.kind === node.kind &&
        (!isAggregate || each.operation === node.operation) &&
        (node.kind !== 'gateway_response' || each.clock === node.clock),
    );
    if (position !== -1) {
      // The first failure is the cause of the later ones.
      if (node.kind === 'media_prepare_failed') return false;
      nodes[position] = isCritical ? node : { ...nodes[position], ...node };
    } else {
      if (nodes.length >= (isCritical ? maxNodes : maxNodes - criticalKinds.size)) {
        this.dropped += 1;
        const evicted = isCritical ? findEvictable(nodes) : -1;
        if (evicted === -1) return false;
        nodes.splice(evicted, 1);
      }
      nodes.push(node);
    }
    return !isAggregate;
  }

  /** Drops a node that others can do without. Returns false if there is none. */
  dropOptional(): boolean {
    const position = this.#nodes.findIndex(isOptional);
    if (position === -1) return false;
    this.#nodes.splice(position, 1);
    this.dropped += 1;
    return true;
  }
}

function isOptional({ kind }: VoiceNode): boolean {
  return !criticalKinds.has(kind);
}

/** Returns the node that makes room for a critical one, or -1. */
function findEvictable(nodes: readonly VoiceNode[]): number {
  const optional = nodes.findIndex(isOptional);
  if (optional !== -1) return optional;
  return nodes.findIndex(({ kind }) => kind !== 'media_prepare_failed');
}
