import { disposeAll } from '#shared/async/disposable.ts';
import { getAccountServices } from '#main/auth/account-services.ts';
import { allowByokGate } from '#main/lib/config/gates/catalogue.ts';
import type { FeatureScope } from '#main/lib/config/gates/feature-scope.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { errorMessage } from '#shared/errors.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import type { FlagSource } from '../page-flags.ts';

const accountSwitchChanged = new Emitter();
/** The scope of the account whose own switch forbids own-key models, if there is one. */
let forbiddenScope: FeatureScope | undefined;

/**
 * Returns whether the user may use models with their own key. The gate or the account's switch can forbid it, and
 * the profile can overrule both.
 */
export function areCustomModelsAllowed(): boolean {
  if (AppProfile.policy.flag('models.byok.forceAllowCustomModels')) return true;
  return allowByokGate.get() && !forbiddenScope?.isCurrent();
}

/** Reads the account's switch for each new scope. While it is unknown, it forbids nothing. */
export function registerAccountByokSwitch(scope: FeatureScope | undefined): void {
  accountSwitchChanged.emit();
  scope
    ?.getAuthToken()
    .then((token) => getAccountServices().requests.fetchUserStatus(token))
    .then((status) => {
      if (status?.allowBYOK !== 0 || !scope.isCurrent()) return;
      forbiddenScope = scope;
      accountSwitchChanged.emit();
    })
    .catch((error: unknown) => {
      const data = { error: errorMessage(error) };
      createCategoryLogger('FeatureGates').debug("Failed to read the account's switches", data);
    });
}

export const customModelsFlag: FlagSource<boolean> = {
  get: areCustomModelsAllowed,
  onChange(listener) {
    const sources = [allowByokGate.onChange, accountSwitchChanged.on, AppProfile.onRuntimeChange];
    const subscriptions = sources.map((subscribe) => subscribe(listener));
    return () => disposeAll(subscriptions);
  },
};
