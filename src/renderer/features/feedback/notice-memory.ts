import * as z from 'zod/mini';
import type {
  FeedbackDeliveryNotice,
  FeedbackFailureNotice,
} from '#shared/diagnostics/feedback-timeline.ts';
import { parseJson } from '#shared/json.ts';

const storageKey = 'feedback-notices';
const maxResults = 200;
const maxFailures = 500;

/**
 * Knows which ends of deliveries this window has announced, so that it asks the main process only about new ones. That one
 * decides which window announces them.
 */
export class FeedbackResultNotices {
  readonly #storage: Pick<Storage, 'getItem' | 'setItem'>;
  readonly #seen: Set<string>;

  constructor(storage: Pick<Storage, 'getItem' | 'setItem'>) {
    this.#storage = storage;
    this.#seen = new Set(readKeys(storage).slice(-maxResults));
  }

  /** Returns the results that were not announced, and leaves them so. */
  pending<Result extends FeedbackDeliveryNotice>(
    contextKey: string,
    results: readonly Result[],
  ): Result[] {
    return results.filter((result) => isEnd(result) && !this.#seen.has(keyOf(contextKey, result)));
  }

  /** Returns the results that were not announced, each only once. */
  take<Result extends FeedbackDeliveryNotice>(
    contextKey: string,
    results: readonly Result[],
  ): Result[] {
    const taken = results.filter((result) => {
      const key = keyOf(contextKey, result);
      if (!isEnd(result) || this.#seen.has(key)) return false;
      this.#seen.add(key);
      return true;
    });
    if (taken.length === 0) return [];
    dropOldest(this.#seen, maxResults);
    try {
      this.#storage.setItem(storageKey, JSON.stringify([...this.#seen]));
    } catch {
      // A notice may then appear again after a restart.
    }
    return taken;
  }
}

/** Chooses the failure to show. Only one is visible, and only a later one of the same feedback replaces it. */
export class DiagnosticNoticeTracker {
  readonly #seen = new Set<string>();
  visible: FeedbackFailureNotice | undefined;

  show(failure: FeedbackFailureNotice): void {
    this.ignore(failure);
    this.visible = failure;
  }

  close(): void {
    this.visible = undefined;
  }

  ignore({ diagnosticId, sequence }: FeedbackFailureNotice): void {
    this.#seen.add(JSON.stringify([diagnosticId, sequence]));
    dropOldest(this.#seen, maxFailures);
  }

  candidate(failures: readonly FeedbackFailureNotice[]): FeedbackFailureNotice | undefined {
    return failures.find(
      ({ diagnosticId, sequence }) =>
        !this.#seen.has(JSON.stringify([diagnosticId, sequence])) &&
        (!this.visible || this.visible.diagnosticId === diagnosticId),
    );
  }

  /** Takes over what has changed since, and closes the notice of a failure that is no longer one. */
  reconcile(failures: readonly FeedbackFailureNotice[]): void {
    const { visible } = this;
    if (!visible) return;
    const current = failures.filter(({ diagnosticId }) => diagnosticId === visible.diagnosticId);
    if (current.length === 0) this.close();
    else this.visible = current.find(({ sequence }) => sequence === visible.sequence) ?? visible;
  }

  /** Closes the notice if its feedback has arrived after all. */
  completed(requestIds: readonly string[]): void {
    const { requestId } = this.visible ?? {};
    if (requestId !== undefined && requestIds.includes(requestId)) this.close();
  }
}

function isEnd({ state }: FeedbackDeliveryNotice): boolean {
  return state === 'completed' || state === 'needs-attention';
}

function keyOf(contextKey: string, { requestId, state }: FeedbackDeliveryNotice): string {
  return JSON.stringify([contextKey, requestId, state]);
}

function readKeys(storage: Pick<Storage, 'getItem'>): string[] {
  try {
    const stored = parseJson(storage.getItem(storageKey) ?? '');
    const { data = [] } = z.safeParse(z.array(z.unknown()), stored);
    return data.filter((key) => typeof key === 'string');
  } catch {
    return [];
  }
}

function dropOldest(keys: Set<string>, limit: number): void {
  for (const key of keys) {
    if (keys.size <= limit) return;
    keys.delete(key);
  }
}
