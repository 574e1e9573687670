import type { LocalIdentityStatus } from '#main/auth/local-identity/local-identity-service.ts';
import { assertLocalIdentityScope, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { businessAdmission } from '#main/lib/system/lifecycle/business-admission.ts';

type Operation = () => Promise<void>;

/**
 * Binds the start of a connector to the current identity, so that no migration begins while it runs. Returns
 * undefined during a migration and while no identity is active. Without `getLocalIdentityStatus`, the connector serves
 * all accounts and needs no identity.
 */
export function captureProviderStartupOperation(
  getLocalIdentityStatus: (() => Pick<LocalIdentityStatus, 'scope'>) | undefined,
  operation: Operation,
): Operation | undefined {
  if (businessAdmission.isBlocked()) return undefined;
  const admit = (work: Operation): Promise<void> =>
    businessAdmission.run(work, 'connector.provider-startup');
  if (!getLocalIdentityStatus) return () => admit(operation);
  const { scope } = getLocalIdentityStatus();
  if (!scope) return undefined;
  return () =>
    admit(async () => {
      assertLocalIdentityScope(scope);
      await runWithChatIdentityScope(scope, operation);
      assertLocalIdentityScope(scope);
    });
}
