import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { onIdentityChanged } from '#main/auth/identity/follow-identity.ts';
import { exposeFeatureFlag } from '#main/lib/remote-config/page-flags.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { personalAssistantFlag, teamSpacesFlag } from '#shared/spaces/flag.ts';

/** Tells the windows what the account can have, without a request to the space service. */
export function exposeSpaceFlags(): Dispose {
  const accounts = getAuthManagerV2();
  const onChange = (listener: () => void): Dispose => {
    const disposals = [
      onIdentityChanged(accounts, () => listener()),
      AppProfile.onRuntimeChange(listener),
    ];
    return () => disposeAll(disposals);
  };
  const disposals = [
    exposeFeatureFlag(personalAssistantFlag, {
      get: () =>
        AppProfile.policy.flag('personalAssistant.enabled') &&
        accounts.getActiveIdentity() !== null,
      onChange,
    }),
    exposeFeatureFlag(teamSpacesFlag, {
      get: () => accounts.getActiveIdentity()?.target === 'biz',
      onChange,
    }),
  ];
  return () => disposeAll(disposals);
}
