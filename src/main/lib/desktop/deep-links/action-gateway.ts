import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

/** How a link reached the process: while it was running, or on the command line that started it. */
export type ActivationDelivery = 'open-url' | 'startup-argv';

/** A link that must not be lost during start-up, unlike a navigation that a later link may replace. */
interface DeeplinkAction {
  kind: 'notification-click' | 'nkapp';
  uri: string;
  activationDelivery?: ActivationDelivery;
}

interface UriRequest {
  uri: string;
  source: 'external';
  /** Protocols in the form of `URL.protocol`. */
  acceptedProtocols: readonly string[];
  activationDelivery: ActivationDelivery;
}

interface GatewayOptions {
  dispatch: (action: DeeplinkAction) => Promise<void>;
  /** Drops a link that is queued twice because the system delivered it both ways. */
  dedupeCrossDelivery: boolean;
}

type Diagnostic = 'accepted' | 'rejected' | 'dispatch-failed' | 'queue-overflow';
type Outcome = { status: 'accepted' | 'rejected' | 'not-owned' };

const actionKinds = ['notification-click', 'nkapp'] as const;
const maxQueuedActions = 16;

const diagnosticLogs = {
  accepted: ['info', 'Deeplink action accepted'],
  rejected: ['warn', 'Deeplink action rejected'],
  'dispatch-failed': ['error', 'Deeplink action dispatch failed'],
  'queue-overflow': ['warn', 'Deeplink action queue overflow'],
} as const;

/** Queues actions until the application is ready, then dispatches them in order. */
class DeeplinkActionGateway {
  readonly #options: GatewayOptions;
  readonly #report: (diagnostic: Diagnostic, details: object) => void;
  #queue: DeeplinkAction[] | undefined = [];

  constructor(options: GatewayOptions, report: (diagnostic: Diagnostic, details: object) => void) {
    this.#options = options;
    this.#report = report;
  }

  handleUri({ uri, acceptedProtocols, activationDelivery }: UriRequest): Outcome {
    const link = URL.canParse(uri) ? new URL(uri) : undefined;
    const kind = actionKinds.find((candidate) => candidate === link?.host);
    if (!link || !kind) return { status: 'not-owned' };
    if (!acceptedProtocols.includes(link.protocol)) return this.#reject(kind, 'protocol');
    return this.request({ kind, uri, activationDelivery });
  }

  request(action: DeeplinkAction): Outcome {
    const { kind, uri, activationDelivery } = action;
    const isDuplicate = this.#queue?.some(
      (queued) => queued.uri === uri && queued.activationDelivery !== activationDelivery,
    );
    if (isDuplicate && this.#options.dedupeCrossDelivery) return this.#reject(kind, 'duplicate');
    if (this.#queue?.length === maxQueuedActions) {
      this.#report('queue-overflow', { droppedKind: this.#queue.shift()?.kind });
    }
    this.#report('accepted', { kind, activationDelivery });
    if (this.#queue) this.#queue.push(action);
    else void this.#dispatch(action);
    return { status: 'accepted' };
  }

  async markReady(): Promise<void> {
    const queued = this.#queue ?? [];
    this.#queue = undefined;
    for (const action of queued) await this.#dispatch(action);
  }

  cancelNkappRequests(): void {
    this.#queue = this.#queue?.filter(({ kind }) => kind !== 'nkapp');
  }

  #reject(kind: string, reason: string): Outcome {
    this.#report('rejected', { kind, reason });
    return { status: 'rejected' };
  }

  async #dispatch(action: DeeplinkAction): Promise<void> {
    try {
      await this.#options.dispatch(action);
    } catch (error) {
      this.#report('dispatch-failed', { kind: action.kind, error: errorMessage(error) });
    }
  }
}

/** Creates the gateway with its diagnostics going to the log. The links themselves are never logged. */
export function createDeeplinkActionFacade(
  options: GatewayOptions & { log: CategoryLogger },
): Pick<DeeplinkActionGateway, 'handleUri' | 'request' | 'markReady' | 'cancelNkappRequests'> {
  return new DeeplinkActionGateway(options, (diagnostic, details) => {
    const [level, message] = diagnosticLogs[diagnostic];
    options.log[level](message, details);
  });
}
