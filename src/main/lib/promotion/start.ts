import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { addGateFeature } from '#main/lib/config/gates/gate-registry.ts';
import { exposeFeatureFlag } from '#main/lib/remote-config/page-flags.ts';
import { captureSession } from '#main/lib/remote-config/service/feature-scope.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { creditsGrowthCardFlag, desktopPromotionFlag } from '#shared/promotion/records.ts';
import { getDesktopPromotionPolicy } from './admission.ts';
import { creditsGrowthCard, registerCreditsGrowthCardFeature } from './credits-growth-card.ts';
import { getDemoTasksLoader, onPromotionChanged } from '#main/lib/demo-tasks/promotion-link.ts';

/** Tells pages whether a campaign is configured for the account. Until one is, they load and ask nothing. */
export function startPromotions(): Dispose {
  const policy = getDesktopPromotionPolicy();
  policy.setStartupScopeReader(() => {
    const accounts = getAuthManagerV2();
    const user = accounts.getUser();
    if (!user || !accounts.isIdentityCalibrated()) return undefined;
    return { orgId: user.orgId ?? undefined, isCurrent: captureSession(accounts).isCurrent };
  });
  registerCreditsGrowthCardFeature();
  const disposals = [
    addGateFeature(policy.registerDesktopPromotionFeature),
    exposeFeatureFlag(desktopPromotionFlag, {
      get() {
        const { config } = policy.resolveDesktopPromotionAdmission();
        return config !== undefined && getDemoTasksLoader() !== undefined;
      },
      onChange(listener) {
        const subscriptions = [policy.onChanged(listener), onPromotionChanged(listener)];
        return () => disposeAll(subscriptions);
      },
    }),
    exposeFeatureFlag(creditsGrowthCardFlag, {
      get: () => creditsGrowthCard.get() !== null,
      onChange: creditsGrowthCard.onChange,
    }),
  ];
  policy.restoreStartupPolicy();
  return () => {
    disposeAll(disposals);
    policy.setStartupScopeReader(undefined);
    policy.reset();
  };
}
