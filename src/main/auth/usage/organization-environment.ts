import type { OrganizationEnvironmentSnapshot } from '#main/auth/account-records/environment-variables.ts';
import { withAccessToken } from '#main/auth/api/open-api.ts';
import type { AuthManager } from '#main/auth/auth-manager.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { AccountRequests } from './account-requests.ts';

interface OrganizationEnvironmentDeps {
  manager: AuthManager;
  requests: Pick<AccountRequests, 'fetchEnvironmentVariablesSnapshot'>;
  log: CategoryLogger;
}

export type OrganizationEnvironmentState =
  | { status: 'unavailable' }
  | {
      status: 'available';
      orgId: string;
      fetchedAt: number;
      snapshot: OrganizationEnvironmentSnapshot;
    };

const unavailable = { status: 'unavailable' } as const;

/** Holds the environment variables that the signed-in member's organisation sets. */
export class OrganizationEnvironment {
  readonly #deps: OrganizationEnvironmentDeps;
  #held: { generation: number; request: number; state: OrganizationEnvironmentState } | undefined;
  #requests = 0;

  constructor(deps: OrganizationEnvironmentDeps) {
    this.#deps = deps;
  }

  /** The variables of an earlier sign-in or identity are never returned. */
  get state(): OrganizationEnvironmentState {
    const generation = this.#deps.manager.getAuthSessionGeneration();
    return this.#held?.generation === generation ? this.#held.state : unavailable;
  }

  /** Returns false if the variables could not be read. The last ones stay in force then. */
  async refreshEnvironmentVariables(reason: string): Promise<boolean> {
    const { manager, requests, log } = this.#deps;
    const orgId = manager.getActiveIdentity()?.orgId;
    if (!orgId) return manager.isAuthenticated();
    const generation = manager.getAuthSessionGeneration();
    const request = ++this.#requests;
    try {
      const snapshot = await withAccessToken(manager, (token) =>
        requests.fetchEnvironmentVariablesSnapshot(token),
      );
      if (generation !== manager.getAuthSessionGeneration()) return false;
      const state = snapshot
        ? ({ status: 'available', orgId, fetchedAt: Date.now(), snapshot } as const)
        : unavailable;
      // A slow response must not replace that of a later request.
      if (request > (this.#held?.request ?? 0)) this.#held = { generation, request, state };
      return true;
    } catch (error) {
      const failure = { reason, error: errorMessage(error) };
      log.warn("Failed to read the organisation's environment variables", failure);
      return false;
    }
  }
}
