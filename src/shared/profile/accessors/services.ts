import type { DesktopPromotionConfig } from '../schema/promotion.ts';
import type { StaticProfile } from '../profile-definition.ts';
import type { ProfileState } from '../profile-state.ts';

const none: readonly never[] = Object.freeze([]);
const empty = Object.freeze({});
const disabledPromotion: DesktopPromotionConfig = Object.freeze({ enabled: false });

/** Sign-in, network and the services behind the features. */
export function serviceAccessors(profile: ProfileState) {
  const auth = (): Partial<StaticProfile['auth']> => profile.packaged?.static.auth ?? empty;

  const isPromotionAllowed = (): boolean =>
    profile.baseline?.desktopPromotion?.policy?.allowed === true &&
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
      browserLoginDeployments: (): StaticProfile['auth']['browserLoginDeployments'] =>
        auth().browserLoginDeployments ?? empty,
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
          enabled: policy.cloudEnabled ?? false,
          cloudRecallSharePercent:
            policy.cloudRecallSharePercent ?? (policy.cloudRecallEnabled ? 100 : 0),
          cloudReflectionEnabled: policy.cloudReflectionEnabled ?? false,
        };
      },
    },

    cloudTasks: {
      /** Without it there are no cloud tasks. */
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
