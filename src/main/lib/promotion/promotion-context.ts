import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import type { AuthManager } from '#main/auth/auth-manager.ts';
import { assertLocalIdentityScope, captureLocalIdentityScope } from '#main/auth/identity/scope.ts';
import type { ServiceClient } from '#main/auth/api/service-client.ts';
import type { AccountIdentity } from '#main/auth/signed-in-account.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { CodedError } from '#shared/errors.ts';
import {
  promotionCatalogueSchema,
  type PromotionCatalogue,
  promotionEligibilitySchema,
  type PromotionEligibility,
  promotionPaths,
} from '#shared/promotion/service-api.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { desktopPromotionConfigSchema } from '#shared/profile/schema/standalone.ts';
import type { DemoTasks } from '#main/lib/demo-tasks/types.ts';
import type { DesktopPromotionPolicy, EnabledPromotion } from './admission.ts';
import { isPromotionActionEnabled } from './admission.ts';
import {
  DesktopPromotionRepository,
  DesktopPromotionStartupScreenWorkflow,
  type PromotionOwner,
  promotionRecordKey,
} from './promotion-repository.ts';

const campaignVariable = 'NUVIKWORK_DESKTOP_PROMOTION_CAMPAIGN_ID';

/** The promotion may continue later, when its policy allows it again. */
export class PromotionPolicyPausedError extends CodedError {
  constructor(message: string) {
    super('PROMOTION_POLICY_PAUSED', { message });
  }
}

export type PromotionAccounts = Pick<
  AuthManager,
  | 'ensureUserPlan'
  | 'getActiveIdentity'
  | 'getAuthSessionGeneration'
  | 'getIdentityVersion'
  | 'getPersonalIdentityId'
  | 'isIdentityCalibrated'
>;

export interface PromotionDeps {
  policy: DesktopPromotionPolicy;
  accounts: () => PromotionAccounts;
  client: ServiceClient;
  /** Returns whether the user has linked their cloud account. */
  readBinding: () => Promise<{ isAuthenticated: boolean }>;
  getService: () => { environment: string; origin: string };
  variables: Readonly<Record<string, string | undefined>>;
  getDemoTasksLoader: () => (() => Promise<DemoTasks>) | undefined;
}

/** Allows the switch to the personal identity, for one sign-in and one binding session. */
export interface PromotionRedirect {
  bindingSession: string;
  expiresAt: number;
}

export interface PromotionContext {
  digest: string;
  campaignId: string;
  config: EnabledPromotion;
  /** False while only those who have begun may take part. */
  allowsNewParticipants: boolean;
  identity: AccountIdentity;
  bindingSession: string;
  /** Throws once the identity, the policy or the deadline has passed. */
  assertCurrent: () => void;
  repository: DesktopPromotionRepository;
  receiptKey: string;
  startupScreen: DesktopPromotionStartupScreenWorkflow;
  demoTasks: DemoTasks;
  /** Ends the preparation of a replay that nobody waits for any more. */
  replayPreparation: AbortController;
  data: {
    queryEligibility: () => Promise<PromotionEligibility>;
    queryPrefetchCatalog: () => Promise<PromotionCatalogue>;
  };
  /** Only a member of an organisation has another identity to switch to. */
  canPrepareStartup: boolean;
}

/** The personal identity and a membership may have the same user id, but only one of them can take part. */
type CapturedOwner = PromotionOwner & Pick<AccountIdentity, 'target'>;

interface Deadlines {
  /** Milliseconds since the epoch. */
  deadline?: number;
  captureDeadline?: number;
}

/** Returns the campaign. Throws if none is configured. */
export function readDesktopPromotionIntegrationConfig(
  environment: PromotionDeps['variables'],
  { policy, getService }: Pick<PromotionDeps, 'policy' | 'getService'>,
): { campaignId: string } {
  const override = getService().environment === 'test' && environment[campaignVariable]?.trim();
  const campaignId = override || policy.resolveDesktopPromotionAdmission().config?.campaignId;
  const { data } = desktopPromotionConfigSchema.safeParse({ enabled: true, campaignId });
  if (!data?.enabled) {
    throw new Error('Desktop promotion requires a valid campaign configuration');
  }
  return { campaignId: data.campaignId };
}

/** Returns the signed-in user as the owner of promotion records, or undefined until the account is confirmed. */
export function capturePromotionOwner({
  accounts,
  getService,
}: Pick<PromotionDeps, 'accounts' | 'getService'>): CapturedOwner | undefined {
  const identity = accounts().isIdentityCalibrated() && accounts().getActiveIdentity();
  if (!identity) return undefined;
  const { environment, origin } = getService();
  return { source: { environment, origin, userId: identity.userId }, target: identity.target };
}

export function promotionDigest({ source, target }: CapturedOwner, campaignId: string): string {
  const { environment, origin, userId } = source;
  return sha256Hex(JSON.stringify([environment, origin, userId, target, campaignId]));
}

export function bindingSessionOf(accounts: PromotionAccounts): string {
  return `${accounts.getAuthSessionGeneration()}:${accounts.getIdentityVersion()}`;
}

/** Returns everything that one operation of the promotion works with, or undefined if there is no promotion now. */
export async function capturePromotionContext(
  deps: PromotionDeps,
  expectedScope: LocalIdentityScope | undefined,
  { deadline, captureDeadline }: Deadlines,
): Promise<PromotionContext | undefined> {
  const { policy, client, accounts } = deps;
  const isExpired = (time: number | undefined): boolean => time !== undefined && Date.now() > time;
  const scope = captureLocalIdentityScope(expectedScope);
  const { config, policyKey, admission } = policy.resolveDesktopPromotionAdmission();
  const owner = capturePromotionOwner(deps);
  const identity = accounts().getActiveIdentity();
  if (!config || !owner || !identity) return undefined;
  const { campaignId } = readDesktopPromotionIntegrationConfig(deps.variables, deps);
  const demoTasks = await deps.getDemoTasksLoader()?.();
  if (!demoTasks || isExpired(captureDeadline)) return undefined;
  const assertCurrent = (): void => {
    assertLocalIdentityScope(scope);
    if (policy.resolveDesktopPromotionAdmission().policyKey !== policyKey) {
      throw new PromotionPolicyPausedError('Promotion policy has changed');
    }
    if (isExpired(deadline)) throw new PromotionPolicyPausedError('Promotion preparation expired');
  };
  const digest = promotionDigest(owner, campaignId);
  const repository = new DesktopPromotionRepository(
    promotionRecordKey(digest),
    assertCurrent,
    owner,
  );
  return {
    digest,
    campaignId,
    config,
    allowsNewParticipants: admission.state === 'admitted',
    identity,
    bindingSession: bindingSessionOf(accounts()),
    assertCurrent,
    repository,
    receiptKey: `${promotionRecordKey(digest)}:demo`,
    startupScreen: new DesktopPromotionStartupScreenWorkflow(repository),
    demoTasks,
    replayPreparation: new AbortController(),
    canPrepareStartup: identity.target === 'biz' && isPromotionActionEnabled(config, 'identity'),
    data: {
      queryEligibility: () =>
        client.call(
          { method: 'GET', path: promotionPaths.eligibility(campaignId), assertCurrent },
          promotionEligibilitySchema,
        ),
      queryPrefetchCatalog: () =>
        client.call(
          { method: 'GET', path: promotionPaths.catalogue(campaignId), assertCurrent },
          promotionCatalogueSchema,
        ),
    },
  };
}

export const getPromotionAccounts = (): PromotionAccounts => getAuthManagerV2();
