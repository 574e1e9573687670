import type { IdentityStatusSource } from '#main/auth/identity/follow-identity.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { IdentityConnectorConfigStore } from './connector-store.ts';

/** Initialises the storage of each identity that becomes active, until the returned function is called. */
export function bindIdentityConnectorStorageLifecycle(
  identity: IdentityStatusSource,
  store: Pick<IdentityConnectorConfigStore, 'initialize'>,
  log: CategoryLogger,
): Dispose {
  const initialize = (): void => {
    const { scope } = identity.getLocalIdentityStatus();
    try {
      if (scope) store.initialize(scope);
    } catch (error) {
      log.warn('Identity connector storage initialization failed', { error: errorMessage(error) });
    }
  };
  initialize();
  return identity.onLocalIdentityStatusChanged(initialize);
}
