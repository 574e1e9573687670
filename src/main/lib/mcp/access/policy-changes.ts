import type { ShellWindow } from '#platform/shell/api.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

const BUILTIN_CONNECTOR_POLICY_CHANGED_CHANNEL = 'connectors:builtin-policy-changed';

type Operation = () => Promise<void>;

interface PolicySnapshot {
  items: readonly unknown[];
  revision?: string | number;
}

interface ReconcilerDeps {
  /** Binds an operation to the current identity. Returns undefined if there is none. */
  captureProviderStartupOperation: (operation: Operation) => Operation | undefined;
  log: CategoryLogger;
}

interface BroadcastDeps {
  windows: () => Pick<ShellWindow, 'id' | 'isClosed' | 'page'>[];
  broadcast?: () => void;
  log: CategoryLogger;
}

/** Brings connectors in line with a changed access policy, one at a time across all calls. */
export class ConnectorReconciler {
  readonly #deps: ReconcilerDeps;
  #chain = Promise.resolve();

  constructor(deps: ReconcilerDeps) {
    this.#deps = deps;
  }

  /** Never rejects: a failure is logged and the next connector is reconciled. */
  reconcile(reason: string, connectors: [name: string, reconcile: Operation][]): Promise<void> {
    const { captureProviderStartupOperation, log } = this.#deps;
    for (const [connector, reconcile] of connectors) {
      const operation = captureProviderStartupOperation(reconcile);
      if (!operation) continue;
      this.#chain = this.#chain.then(operation).catch((error: unknown) => {
        const data = { reason, connector, error: errorMessage(error) };
        log.warn('Failed to reconcile connector after access policy change', data);
      });
    }
    return this.#chain;
  }
}

/** Returns a listener that tells the pages about a changed built-in connector policy. It never throws. */
export function createBuiltinPolicyChangeBroadcast(
  deps: BroadcastDeps,
): (change: { previous: PolicySnapshot; current: PolicySnapshot }) => void {
  const { log, broadcast = () => broadcastBuiltinConnectorPolicyChanged(deps) } = deps;
  return ({ previous, current }) => {
    log.info('Builtin connector policy snapshot changed, broadcasting renderer refresh', {
      previousCount: previous.items.length,
      currentCount: current.items.length,
      revision: current.revision,
    });
    try {
      broadcast();
    } catch (error) {
      const data = { error: errorMessage(error) };
      log.warn('Failed to broadcast the builtin connector policy change (non-fatal)', data);
    }
  };
}

function broadcastBuiltinConnectorPolicyChanged({ windows, log }: BroadcastDeps): void {
  let deliveredWindowCount = 0;
  for (const window of windows().filter(({ isClosed }) => !isClosed)) {
    try {
      window.page.send(BUILTIN_CONNECTOR_POLICY_CHANGED_CHANNEL);
      deliveredWindowCount += 1;
    } catch (error) {
      const data = { windowId: window.id, error: errorMessage(error) };
      log.warn('Failed to send the builtin connector policy change to a window (non-fatal)', data);
    }
  }
  log.info('Builtin connector policy broadcast completed', { deliveredWindowCount });
}
