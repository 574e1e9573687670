import type { SpaceScope } from '#shared/spaces/scope.ts';
import type { SpaceSourceApi } from './source-records.ts';

/** A reference in a drive, whose learning is followed. */
export interface LearningBinding {
  bindingId: string;
  version: string;
}

export interface LearningRecord {
  /** Null if the space has not described the reference's version yet. */
  status: string | null;
  /** When to ask again, in milliseconds since the epoch. Undefined once the state is settled. */
  nextCheckAt?: number;
}

export type LearningRecords = Readonly<Record<string, LearningRecord>>;

const finalStates = new Set<string | null>(['ready', 'stopped']);
const defaultDelaySeconds = 10;

/** Asks for the states that are due. Returns `previous` itself if none is. */
export async function refreshSpaceFileLearningStates(
  api: Pick<SpaceSourceApi, 'fileLearning'>,
  scope: SpaceScope,
  spaceId: string,
  bindings: Readonly<Record<string, LearningBinding>>,
  previous: LearningRecords,
  signal: AbortSignal,
): Promise<LearningRecords> {
  const now = Date.now();
  const due = Object.entries(bindings).filter(([key]) => {
    const record = previous[key];
    return !record || (record.nextCheckAt !== undefined && record.nextCheckAt <= now);
  });
  if (due.length === 0) return previous;
  const ids = new Set(due.map(([, { bindingId }]) => bindingId));
  signal.throwIfAborted();
  const references = [...ids].map((id) => ({ kind: 'space_reference' as const, id }));
  const { items, errors } = await api.fileLearning(scope, spaceId, references, signal);
  signal.throwIfAborted();
  const answeredAt = Date.now();
  const changed = due.map(([key, { bindingId, version }]): [string, LearningRecord] => {
    const item = items.find(({ id }) => id === bindingId);
    const status = item?.observed_version === version ? item.learning_state : null;
    const isGone = errors.some(({ id, code }) => id === bindingId && code === 'not_found');
    const isSettled = finalStates.has(status) || isGone;
    const usualDelay = status === null ? defaultDelaySeconds : 0;
    const delay = isSettled ? 0 : item?.next_check_after_seconds || usualDelay;
    return [key, { status, ...(delay > 0 && { nextCheckAt: answeredAt + delay * 1000 }) }];
  });
  return { ...previous, ...Object.fromEntries(changed) };
}
