import { getAccountServices } from '#main/auth/account-services.ts';
import type { ListedIdentity } from '#main/auth/account-records/identities.ts';
import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { withDeadline } from '#shared/async/deadline.ts';
import { PRODUCT_DISPLAY_NAME } from '#shared/profile/product.ts';

const freePlans: ReadonlySet<string> = new Set(['subscription-cn-free', 'subscription-sgp-free']);
const lookupTimeoutMs = 3000;

interface Facts {
  orgId?: string | null;
  /** The user's id in the workplace messenger. */
  messengerUserId?: string | null;
  planId?: string | null;
  productName?: string;
  remainingCredits?: number;
  sessionId?: string;
  identities?: readonly Pick<
    ListedIdentity,
    'target' | 'orgId' | 'associationType' | 'associationId'
  >[];
}

export interface FeedbackIdentityFields {
  tambloUid?: string;
  tambloCorpId?: string;
  nuvikworkOrgId?: string;
  sessionId?: string;
  paymentStatus?: 'free' | 'paid';
  productName?: string;
  remainingCredits?: number;
}

/** Returns what helps to find the account of a feedback. Only known facts have a field. */
export function buildFeedbackIdentityFields(facts: Facts): FeedbackIdentityFields {
  const { identities = [], remainingCredits } = facts;
  const orgId = facts.orgId?.trim();
  const planId = facts.planId?.trim();
  const association = identities.find(
    (identity) =>
      identity.target === 'biz' &&
      identity.orgId === orgId &&
      identity.associationType === 'tamblo' &&
      Boolean(identity.associationId?.trim()),
  );
  const texts = {
    tambloUid: facts.messengerUserId,
    tambloCorpId: association?.associationId,
    nuvikworkOrgId: orgId,
    sessionId: facts.sessionId,
    productName: facts.productName,
  };
  const known = Object.entries(texts).flatMap(([name, value]) => {
    const text = value?.trim();
    return text ? [[name, text] as const] : [];
  });
  return {
    ...(Object.fromEntries(known) as Partial<Record<keyof typeof texts, string>>),
    ...(planId && { paymentStatus: freePlans.has(planId) ? 'free' : 'paid' }),
    ...(Number.isFinite(remainingCredits) && { remainingCredits }),
  };
}

/** Reads the fields of the signed-in account. What the account service does not answer soon is left out. */
export async function readFeedbackIdentityFields(
  sessionId: string | undefined,
): Promise<FeedbackIdentityFields> {
  const manager = getAuthManagerV2();
  const user = manager.getUser();
  if (!user) return buildFeedbackIdentityFields({ productName: PRODUCT_DISPLAY_NAME });
  const ask = <Answer>(read: () => Promise<Answer>): Promise<Answer | undefined> =>
    withDeadline(lookupTimeoutMs, read).catch(() => undefined);
  const [identities, plan, usage] = await Promise.all([
    ask(() => manager.listIdentities()),
    ask(() => manager.ensureUserPlan()),
    ask(() => getAccountServices().usage.refreshAccountUsage()),
  ]);
  const quota = usage?.unit === 'tokens' ? undefined : usage?.userQuota;
  return buildFeedbackIdentityFields({
    orgId: user.orgId,
    messengerUserId: user.detail?.tambloUid,
    planId: plan?.tier,
    productName: PRODUCT_DISPLAY_NAME,
    remainingCredits: quota?.remaining ?? usage?.availableCredits,
    sessionId,
    identities,
  });
}
