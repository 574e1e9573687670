import type { RefreshStatus } from '../activation.ts';
import type { CacheScope, FetchErrorClass } from '../sources/source-strategy.ts';

export type ResultOrigin = 'network' | 'push' | 'cache-restore' | 'none';

export type RefreshOutcome =
  | { kind: 'applied' | 'unchanged'; projection: unknown }
  | { kind: 'failed'; failureKind: FetchErrorClass }
  | { kind: 'not-performed'; status: RefreshStatus };

/** Names a lane and the identity that it belonged to. */
interface LaneStamp {
  sourceId: string;
  moduleKey: string;
  /** Undefined if the lane did not exist. */
  scope: CacheScope | undefined;
  epoch: number;
}

/** The answer to one refresh request. */
export interface ModuleRefreshReceipt extends LaneStamp {
  requestId: string;
  resultId: string;
  origin: ResultOrigin;
  outcome: RefreshOutcome;
}

interface Waiter {
  laneKey: string;
  requestId: string;
  provisional?: ModuleRefreshReceipt;
  settle: (receipt: ModuleRefreshReceipt) => void;
}

/** Matches refresh requests with the results that their lanes produce. */
export class RefreshReceipts {
  readonly #moduleReceiptWaiters = new Set<Waiter>();
  #moduleRefreshRequestSeq = 0;
  #moduleRefreshResultSeq = 0;

  /** Runs `request` and resolves with the lane's first result, or with the request's status if there is none. */
  await(lane: LaneStamp, request: () => Promise<RefreshStatus>): Promise<ModuleRefreshReceipt> {
    const requestId = `req-${++this.#moduleRefreshRequestSeq}`;
    return new Promise((settle, reject) => {
      const waiter: Waiter = { laneKey: laneKeyOf(lane), requestId, settle };
      this.#moduleReceiptWaiters.add(waiter);
      request()
        .then((status) => {
          const outcome = { kind: 'not-performed', status } as const;
          const resultId = `${requestId}-none`;
          settle(waiter.provisional ?? { ...lane, requestId, resultId, origin: 'none', outcome });
        })
        .catch(reject)
        .finally(() => this.#moduleReceiptWaiters.delete(waiter));
    });
  }

  /** Hands a result to the lane's waiters. One from the cache counts only if no other follows. */
  completeModuleRefreshReceipt(
    lane: LaneStamp,
    origin: ResultOrigin,
    outcome: RefreshOutcome,
  ): void {
    const waiters = [...this.#moduleReceiptWaiters].filter(
      ({ laneKey }) => laneKey === laneKeyOf(lane),
    );
    if (waiters.length === 0) return;
    const resultId = `result-${++this.#moduleRefreshResultSeq}`;
    for (const waiter of waiters) {
      const receipt = { ...lane, requestId: waiter.requestId, resultId, origin, outcome };
      if (origin === 'cache-restore') {
        waiter.provisional = receipt;
      } else {
        waiter.settle(receipt);
        this.#moduleReceiptWaiters.delete(waiter);
      }
    }
  }

  /** Forgets the waiters. Each still gets its receipt when its own request ends. */
  clear(): void {
    this.#moduleReceiptWaiters.clear();
  }
}

function laneKeyOf({ sourceId, moduleKey }: LaneStamp): string {
  return JSON.stringify([sourceId, moduleKey]);
}
