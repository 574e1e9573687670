import { isSameIdentityScope, type LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { IdentityOAuthCapture } from './identity-binding.ts';

export interface ActiveOAuthFlow {
  /** Says what the sign-in is for; "connector" is the usual one. */
  destination: string;
  serverName: string;
  identity: IdentityOAuthCapture | undefined;
  controller: AbortController;
}

/** Knows the running sign-ins, so that they can be cancelled, and which token refreshes are outdated. */
export class ActiveOAuthFlows {
  readonly #flows = new Set<ActiveOAuthFlow>();
  readonly #refreshRevisions = new Map<string, number>();
  readonly #log: CategoryLogger;

  constructor({ log }: { log: CategoryLogger }) {
    this.#log = log;
  }

  isActive(flow: ActiveOAuthFlow): boolean {
    return this.#flows.has(flow) && !flow.controller.signal.aborted;
  }

  /** Registers the flow while `work` runs. */
  async run<Result>(flow: ActiveOAuthFlow, work: () => Promise<Result>): Promise<Result> {
    this.#flows.add(flow);
    try {
      return await work();
    } finally {
      this.#flows.delete(flow);
    }
  }

  /** Returns the number that changes when the results of running refreshes must no longer be stored. */
  refreshRevision(serverName: string, scope?: LocalIdentityScope): string {
    const count = (key: string) => this.#refreshRevisions.get(key) ?? 0;
    // A cancellation without a scope concerns every identity.
    return `${count(refreshOwnerKey(serverName))}.${count(refreshOwnerKey(serverName, scope))}`;
  }

  /** Cancels the connector's sign-ins and outdates its refreshes, for one identity or for all. */
  cancelOAuthFlowForServer(serverName: string, scope?: LocalIdentityScope): void {
    const key = refreshOwnerKey(serverName, scope);
    this.#refreshRevisions.set(key, (this.#refreshRevisions.get(key) ?? 0) + 1);
    for (const flow of this.#flows) {
      const { identity } = flow;
      const isOwn = !scope || (identity && isSameIdentityScope(identity.scope, scope));
      if (flow.destination !== 'connector' || flow.serverName !== serverName || !isOwn) continue;
      this.#log.info('Cancelling active OAuth flow', { serverName });
      abortFlow(flow);
    }
  }

  cancelAllPendingFlows(): void {
    this.#flows.forEach(abortFlow);
  }
}

function abortFlow({ controller }: ActiveOAuthFlow): void {
  controller.abort(new DOMException('The sign-in was cancelled', 'AbortError'));
}

function refreshOwnerKey(serverName: string, scope?: LocalIdentityScope): string {
  const { identityKey, activationId, identityVersion } = scope ?? {};
  return JSON.stringify([serverName, identityKey, activationId, identityVersion]);
}
