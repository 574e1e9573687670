import { disposeAll } from '#shared/async/disposable.ts';
import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { isTorvaneGroupUser } from '#main/auth/staff-organization.ts';
import { getServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import { flickoGate } from '#main/lib/config/gates/catalogue.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import type { FlagSource } from '../page-flags.ts';

function readFacts() {
  return {
    hasWebViews: getShell().app.mode !== 'any-browser',
    isStaff: isTorvaneGroupUser(getAuthManagerV2().getUser()),
    environment: getServiceEndpoints().getDeploymentEnvironment(),
    // The gate is off unless its scope is that of the signed-in user.
    isGateOn: flickoGate.get(),
  };
}

/** Returns whether the partner's canvas workspace is offered. */
export function isFlickoWorkspaceEnabled(facts = readFacts()): boolean {
  if (!facts.hasWebViews || facts.isStaff) return false;
  return facts.environment === 'test' || facts.isGateOn;
}

/** The answer also depends on who is signed in, so it is published again after every change of the account. */
export const flickoWorkspaceFlag: FlagSource<boolean> = {
  get: () => isFlickoWorkspaceEnabled(),
  onChange(listener) {
    const accounts = getAuthManagerV2();
    const subscriptions = [
      flickoGate.onChange(listener),
      accounts.onAuthContextChanged(listener),
      accounts.onAuthContextCommitted(listener),
      accounts.onLocalIdentityStatusChanged(listener),
    ];
    return () => disposeAll(subscriptions);
  },
};
