import { isTorvaneOrganization } from '#main/auth/staff-organization.ts';
import type { FeatureScope } from '#main/lib/config/gates/feature-scope.ts';
import { OPERATION_NAMESPACE } from '#main/lib/config/gates/catalogue.ts';
import { registerConfigNamespace } from '#main/lib/config/gates/gate-registry.ts';
import { getServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { longestTimerMs } from '#shared/async/deadline.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { DESKTOP_PROMOTION_KEY } from '#shared/promotion/service-api.ts';
import { AppProfile, type AppProfileFacade } from '#shared/profile/app-profile.ts';
import type { DesktopPromotionConfig } from '#shared/profile/schema/promotion.ts';
import { desktopPromotionConfigSchema } from '#shared/profile/schema/standalone.ts';

const dailySwitch = 'NUVIKWORK_DESKTOP_PROMOTION_DAILY';
const promotionActions = ['identity', 'probe', 'grant'] as const;
const noPromotion: DesktopPromotionConfig = { enabled: false };

type PromotionAction = (typeof promotionActions)[number];
export type EnabledPromotion = Extract<DesktopPromotionConfig, { enabled: true }>;
type Scope = Pick<FeatureScope, 'orgId' | 'isCurrent'>;

interface PromotionAdmission {
  state: 'admitted' | 'draining' | 'pending' | 'disabled';
  revision: number;
  /** The campaign, also while it is not active. */
  activityKey?: string;
  bundledRollout?: true;
}

interface AdmissionDeps {
  profile: Pick<AppProfileFacade, 'desktopPromotion'>;
  getEnvironment: () => string;
  variables: Readonly<Record<string, string | undefined>>;
}

/** Decides whether a campaign may run for the account, from the service's configuration and the profile. */
export class DesktopPromotionPolicy {
  readonly #deps: AdmissionDeps;
  readonly #changes = new Emitter();
  readonly #log = createCategoryLogger('DesktopPromotion');
  #generation = 0;
  #scope: Scope | undefined;
  #remote: DesktopPromotionConfig | undefined;
  #isConfirmed = false;
  #expiresAt = 0;
  #highestVersion = -1;
  #expiry: NodeJS.Timeout | undefined;
  #revision = 0;
  #readStartupScope: (() => Scope | undefined) | undefined;

  readonly onChanged = this.#changes.on;

  constructor(deps: AdmissionDeps) {
    this.#deps = deps;
  }

  /** Registers the campaign's key for each account that signs in. */
  readonly registerDesktopPromotionFeature = (scope: FeatureScope | undefined): void => {
    if (!scope) return this.reset();
    const accept = this.bindDesktopPromotionPolicy(scope);
    registerConfigNamespace({
      namespace: OPERATION_NAMESPACE,
      key: DESKTOP_PROMOTION_KEY,
      dispatchDeletedAsNull: true,
      requireConfirmedInitialResponse: true,
      remoteOnly: this.#usesBundledRollout || this.#deps.getEnvironment() === 'production',
      onChange: accept,
      onFetchRecovered: accept,
      onReset: () => this.reset(),
    });
  };

  /** Makes the policy that of the scope. The returned function accepts what the service delivers for it. */
  bindDesktopPromotionPolicy(scope: Scope): (value: unknown) => void {
    this.#forget();
    this.#scope = scope;
    const generation = this.#generation;
    this.#publish();
    return (value) => {
      if (generation === this.#generation && scope.isCurrent()) this.#accept(value);
    };
  }

  /** Installs what knows the account before the service has been asked. */
  setStartupScopeReader(read: (() => Scope | undefined) | undefined): void {
    this.#readStartupScope = read;
  }

  /** Binds the policy early, for a profile that brings its own campaign. */
  restoreStartupPolicy(): void {
    const read = this.#readStartupScope;
    if (!read || this.#scope?.isCurrent() || !this.#usesBundledRollout) return;
    const { desktopPromotion } = this.#deps.profile;
    if (!desktopPromotion.bundledConfig(this.#deps.getEnvironment()).enabled) return;
    try {
      const scope = read();
      if (scope?.isCurrent()) this.bindDesktopPromotionPolicy(scope);
    } catch (error) {
      this.#log.warn('Failed to resolve desktop promotion startup scope', { error });
    }
  }

  reset(): void {
    this.#forget();
    this.#publish();
  }

  resolveDesktopPromotionAdmission(): {
    admission: PromotionAdmission;
    policyKey: string | null;
    config: EnabledPromotion | undefined;
  } {
    const environment = this.#deps.getEnvironment();
    const isProduction = environment === 'production';
    const bundledRollout = this.#usesBundledRollout;
    const scoped = this.#resolveScopedDesktopPromotionConfig(environment);
    const isTrusted =
      bundledRollout ||
      !isProduction ||
      (this.#isConfirmed && this.#scope?.isCurrent() === true && this.#remote !== undefined);
    const isPaused = environment === 'test' && this.#deps.variables[dailySwitch] === '0';
    const config = isTrusted && !isPaused && scoped.enabled ? scoped : undefined;
    const isPending =
      !bundledRollout &&
      isProduction &&
      !this.#isConfirmed &&
      this.#deps.profile.desktopPromotion.isAllowedByProfile();
    const state = config ? stateOf(config) : isPending ? 'pending' : 'disabled';
    return {
      admission: {
        state,
        revision: this.#revision,
        ...(scoped.enabled && { activityKey: scoped.campaignId }),
        ...(bundledRollout && { bundledRollout }),
      },
      policyKey: config ? this.#describe(state, config) : null,
      config,
    };
  }

  get #usesBundledRollout(): boolean {
    return this.#deps.profile.desktopPromotion.usesBundledRollout();
  }

  /** The profile's own campaigns run only in its own rollout. All others need the service's word. */
  #resolveScopedDesktopPromotionConfig(environment: string): DesktopPromotionConfig {
    const { desktopPromotion } = this.#deps.profile;
    if (!desktopPromotion.isAllowedByProfile()) return noPromotion;
    const remote = this.#scope?.isCurrent() ? this.#remote : undefined;
    // The timer stands still while the computer sleeps.
    if (remote && this.#expiresAt !== 0 && this.#expiresAt <= Date.now()) return noPromotion;
    const own = this.#usesBundledRollout ? desktopPromotion.config(environment) : noPromotion;
    const config = remote ?? own;
    const orgId = this.#scope?.orgId;
    if (!config.enabled) return config;
    const override = config.organizationOverrides?.find(
      ({ organizationId }) => organizationId === orgId,
    );
    // The vendor's own staff take part only if the campaign names their organisation.
    const isBlocked = override ? override.action === 'block' : isTorvaneOrganization(orgId);
    return isBlocked ? noPromotion : config;
  }

  #accept(value: unknown): void {
    const { data, error } = desktopPromotionConfigSchema.safeParse(value ?? noPromotion);
    if (error) this.#log.warn('Invalid desktop promotion config, switching the promotion off');
    const config = data ?? noPromotion;
    const { policyVersion, validUntil } = config.enabled ? config : {};
    if (policyVersion !== undefined) {
      // A cache between the service and this device may still answer with an earlier policy.
      if (policyVersion < this.#highestVersion) return;
      this.#highestVersion = policyVersion;
    }
    this.#isConfirmed = true;
    this.#remote = config;
    this.#expiresAt = validUntil ? Date.parse(validUntil) : 0;
    this.#watchExpiry();
    this.#publish();
  }

  #watchExpiry(): void {
    clearTimeout(this.#expiry);
    if (this.#expiresAt === 0) return;
    const remaining = this.#expiresAt - Date.now();
    if (remaining <= 0) {
      this.#remote = noPromotion;
      return;
    }
    this.#expiry = setTimeout(
      () => {
        this.#watchExpiry();
        if (this.#remote === noPromotion) this.#publish();
      },
      Math.min(remaining, longestTimerMs),
    ).unref();
  }

  #describe(state: string, config: EnabledPromotion): string {
    const disabled = promotionActions.filter((action) => config.disabledActions?.includes(action));
    const isBound = this.#scope?.isCurrent() === true;
    const counts = isBound && (!this.#usesBundledRollout || this.#expiresAt > Date.now());
    const { campaignId, startupScreenId = null } = config;
    return JSON.stringify([
      state,
      campaignId,
      startupScreenId,
      disabled,
      counts ? this.#expiresAt : 0,
    ]);
  }

  #forget(): void {
    clearTimeout(this.#expiry);
    this.#generation++;
    this.#scope = undefined;
    this.#remote = undefined;
    this.#isConfirmed = false;
    this.#expiresAt = 0;
    this.#highestVersion = -1;
  }

  #publish(): void {
    this.#revision++;
    this.#changes.emit();
  }
}

/** Returns whether the campaign allows an action now. */
export function isPromotionActionEnabled(
  { disabledActions = [] }: EnabledPromotion,
  action: PromotionAction,
): boolean {
  return !disabledActions.includes(action);
}

function stateOf({ admissionMode, allowNewParticipants }: EnabledPromotion) {
  return admissionMode === 'drain' || allowNewParticipants === false ? 'draining' : 'admitted';
}

let policy: DesktopPromotionPolicy | undefined;

export function getDesktopPromotionPolicy(): DesktopPromotionPolicy {
  return (policy ??= new DesktopPromotionPolicy({
    profile: AppProfile,
    getEnvironment: () => getServiceEndpoints().getDeploymentEnvironment(),
    variables: process.env,
  }));
}
