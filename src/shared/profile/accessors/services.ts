import type { BrowserLoginDeployment, ByEnvironment } from '../deployments.ts';
import { POLICY_ENTRIES, policyDefault } from '../manifest/policy-entries.ts';
import type { DesktopPromotionConfig } from '../schema/promotion.ts';
import type { StaticProfile } from '../profile-types.ts';
import type { ProfileState } from '../profile-state.ts';

const none: readonly never[] = Object.freeze([]);
const empty = Object.freeze({});
const disabledPromotion: DesktopPromotionConfig = policyDefault('desktopPromotion');

/** Builds the accessors for sign-in, the network and the hosted services. */
export function serviceAccessors(profile: ProfileState) {
  const auth = (): Partial<StaticProfile['auth']> => profile.packaged?.static.auth ?? empty;

  const isPromotionAllowed = (): boolean =>
    (profile.baseline?.desktopPromotion?.policy?.allowed ??
      POLICY_ENTRIES.desktopPromotion.defaultAllowed) &&
    profile.effective?.desktopPromotion?.policy?.allowed !== false;
  const promotion = (
    runtime: ProfileState['effective'],
    environment: string,
  ): DesktopPromotionConfig => {
    if (environment !== 'test' && environment !== 'production') return disabledPromotion;
    const configured = runtime?.desktopPromotion?.policy?.[environment];
    return (isPromotionAllowed() && configured) || disabledPromotion;
  };

  return {
    auth: {
      localIdentityAuthorities: () => auth().localIdentityAuthorities ?? none,
      localIdentityAuthorityStrategies: () => auth().localIdentityAuthorityStrategies ?? empty,
      localIdentitySessionStrategies: () => auth().localIdentitySessionStrategies ?? empty,
      browserLoginDeployments: (): ByEnvironment<BrowserLoginDeployment> =>
        auth().browserLoginDeployments ?? empty,
      developmentBrowserLoginOverrides: () => auth().developmentBrowserLoginOverrides,
      browserSessionBindings: () => auth().browserSessionBindings ?? none,
      premiumOAuthClientId: (): string | undefined =>
        profile.effective?.auth?.policy?.premiumOAuthClientId?.trim() || undefined,
    },

    network: {
      isHttpdnsEnabled: (): boolean => profile.effective?.network?.policy?.httpdnsEnabled ?? true,
    },

    memory: {
      cloudRolloutConfig() {
        const policy = profile.effective?.memory?.policy ?? {};
        return {
          enabled: policy.cloudEnabled ?? policyDefault('memory.cloudEnabled'),
          cloudRecallSharePercent:
            policy.cloudRecallSharePercent ??
            (policy.cloudRecallEnabled ? 100 : policyDefault('memory.cloudRecallSharePercent')),
          cloudReflectionEnabled:
            policy.cloudReflectionEnabled ?? policyDefault('memory.cloudReflectionEnabled'),
        };
      },
    },

    cloudTasks: {
      /** Returns the cloud task configuration, or undefined if the profile has no cloud tasks. */
      configuration: () => profile.effective?.cloudTasks,
    },

    desktopPromotion: {
      isAllowedByProfile: isPromotionAllowed,
      usesBundledRollout: (): boolean =>
        profile.baseline?.desktopPromotion?.policy?.bundledRollout === true,
      bundledConfig: (environment: string) => promotion(profile.baseline, environment),
      config: (environment: string) => promotion(profile.effective, environment),
    },
  };
}
