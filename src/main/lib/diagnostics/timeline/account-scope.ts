import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import type { AuthManager } from '#main/auth/auth-manager.ts';
import { getOpenApiBaseUrl } from '#main/auth/api/base-urls.ts';
import { getServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { AppProfile, type AppProfileFacade } from '#shared/profile/app-profile.ts';
import {
  ANONYMOUS_FEEDBACK_SCOPE,
  FeedbackScopeChangedError,
  type FeedbackSubmissionScope,
} from './types.ts';

/**
 * Returns the text that identifies the current owner of feedback. It names nobody, since it is stored and given to pages.
 * It stays the same while the user has to sign in again, which is often what the feedback is about. Throws if the product
 * offers no feedback.
 */
export function getFeedbackDiagnosticAccountScope(
  accounts: Pick<AuthManager, 'getUser'> = getAuthManagerV2(),
): string {
  if (!AppProfile.feedback.isOffered()) throw new FeedbackScopeChangedError('Feedback is disabled');
  const user = accounts.getUser();
  if (!user) return ANONYMOUS_FEEDBACK_SCOPE;
  const { id, isBiz, orgId, teamId } = user;
  return sha256Hex(JSON.stringify(isBiz ? [id, 'biz', orgId, teamId] : [id, 'c', null, null]));
}

/** Returns whether it will only be known in a moment to whom feedback belongs. */
export function isFeedbackAccountPending(
  accounts: Pick<AuthManager, 'getLocalIdentityStatus'> = getAuthManagerV2(),
): boolean {
  const { state } = accounts.getLocalIdentityStatus();
  return state === 'switching' || state === 'unverified';
}

/** Returns whether feedback that was written before signing in is delivered for whoever signs in. */
export function supportsAnonymousFeedback(
  profile: Pick<AppProfileFacade, 'isCustomerProfile'> = AppProfile,
): boolean {
  // An organisation's service accepts only its own members.
  return !profile.isCustomerProfile;
}

/** Returns for whom, and to which service, feedback is submitted now. */
export function getFeedbackSubmissionScope(): FeedbackSubmissionScope {
  const services = getServiceEndpoints().getDeploymentServices();
  return {
    accountScope: getFeedbackDiagnosticAccountScope(),
    endpoint: services?.feedbackBaseUrl ?? getOpenApiBaseUrl(),
    allowAnonymousDelivery: supportsAnonymousFeedback(),
  };
}
