import type { AuthManager } from '#main/auth/auth-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import { jsonDigest } from '#main/lib/system/json-digest.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import type { ClientConfigService } from './client-config/client-config-service.ts';
import type { ConfigService } from './service/config-service.ts';

const log = createCategoryLogger('ConfigService');

type Subscribe = (listener: () => void) => Dispose;

/** Restarts the gate client whenever the session or the service's address changes. */
export function keepGatesOnAccount(
  accounts: AuthManager,
  service: ConfigService,
  onAddressChanged: Subscribe,
): Dispose {
  const describe = (): string => {
    const scope = service.readCurrentFeatureScope();
    return scope ? JSON.stringify([accounts.getIdentityScopeStatus(), scope.sourceKey]) : '';
  };
  let served: string | undefined;
  const reconcile = (): void => {
    if (describe() === served) return;
    served = describe();
    void service.restartConfigService('auth-transition');
  };
  return follow(accounts, reconcile, onAddressChanged);
}

/** Keeps the client configuration on the signed-in identity. */
export function keepClientConfigOnAccount(
  accounts: AuthManager,
  service: ClientConfigService,
  fetch: NetworkFetch,
): Dispose {
  let servedOwner: string | undefined;
  const describeOwner = (): string | undefined => {
    const user = accounts.getUser();
    return user && JSON.stringify([accounts.getAuthRealm(), user.id, user.orgId, user.teamId]);
  };
  return follow(accounts, () => {
    const owner = describeOwner();
    const committed = accounts.getCommittedAuthContextSnapshot();
    if (committed) {
      const { accountId, orgId, edition, sessionOrigin: apiOrigin } = committed;
      const identityKey = jsonDigest([owner, apiOrigin]);
      const transport = { fetch, tokens: accounts };
      servedOwner = owner;
      service.activateIdentity(
        { identityKey, accountId, orgId: orgId ?? undefined, edition, apiOrigin, transport },
        'identity-switch',
      );
    } else if (owner !== servedOwner && servedOwner !== undefined) {
      // An expired session keeps its owner, and so its policies, because its work resumes at the next sign-in.
      servedOwner = undefined;
      service.deactivateCurrentIdentity(owner ? 'identity-switch' : 'logout');
    }
  });
}

/** Runs `reconcile` now, after every change of the account and after each of the other events. */
function follow(
  accounts: AuthManager,
  reconcile: () => void,
  ...otherEvents: Subscribe[]
): Dispose {
  const run = (): void => {
    try {
      reconcile();
    } catch (error) {
      // An invalid address in the device's environment file must not fail the sign-in that raised the event.
      log.warn('Failed to update the configuration for the account', {
        error: errorMessage(error),
      });
    }
  };
  const subscriptions = [
    accounts.onLocalIdentityStatusChanged,
    accounts.onAuthContextChanged,
    accounts.onAuthContextCommitted,
    ...otherEvents,
  ].map((subscribe) => subscribe(run));
  run();
  return () => disposeAll(subscriptions);
}
