import { readdirSync } from 'node:fs';
import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { onIdentityChanged } from '#main/auth/identity/follow-identity.ts';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { defineGate } from '#main/lib/config/gates/gate.ts';
import { exactlyTrue } from '#main/lib/config/gates/value-rules.ts';
import { exposeFeatureFlag } from '#main/lib/remote-config/page-flags.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { workbenchesFlag } from '#shared/workbenches/flag.ts';
import { getExternalRovodizeDir } from './paths.ts';

/** Whether the deployment has a market of workbench packages. */
export const workbenchMarketGate = defineGate({
  key: 'workbenches.market.enabled',
  defaultValue: false,
  rule: exactlyTrue,
});

/** Tells the windows whether there is anything to show about workbenches. */
export function exposeWorkbenchesFlag(): Dispose {
  const accounts = getAuthManagerV2();
  return exposeFeatureFlag(workbenchesFlag, {
    get: () => workbenchMarketGate.get() || hasInstalledPackages(accounts),
    onChange: (listener) => {
      const disposals = [
        workbenchMarketGate.onChange(listener),
        onIdentityChanged(accounts, () => listener()),
      ];
      return () => disposeAll(disposals);
    },
  });
}

function hasInstalledPackages(accounts: ReturnType<typeof getAuthManagerV2>): boolean {
  const { scope } = accounts.getLocalIdentityStatus();
  if (!scope) return false;
  try {
    return runWithChatIdentityScope(scope, () => readdirSync(getExternalRovodizeDir()).length > 0);
  } catch {
    // The directory appears with the first package.
    return false;
  }
}
