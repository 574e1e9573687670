import type { ServiceClient, ServiceRequest } from '#main/auth/api/service-client.ts';
import { isReferralEntryEnabled } from '#main/lib/config/gates/catalogue.ts';
import { CodedError } from '#shared/errors.ts';
import type { NewcomerBenefit } from '#shared/rewards/records.ts';
import {
  marketingPaths,
  newcomerBenefitSchema,
  personalBindingSchema,
  referralManifestSchema,
} from '#shared/rewards/service-api.ts';
import {
  type DesktopPromotionPolicy,
  getDesktopPromotionPolicy,
  isPromotionActionEnabled,
} from '#main/lib/promotion/admission.ts';
import { PromotionPolicyPausedError } from '#main/lib/promotion/promotion-context.ts';
import {
  type ActivityCapture,
  type ActivityDeps,
  activityDeps,
  type ActivityIdentity,
  captureMivatroIdentity,
  trustedMivatroEntry,
} from './activity-identity.ts';
import { readReferralNativeZuvo } from './activity-token.ts';
import { createMarketingClient } from './marketing-client.ts';

const timeoutMs = 10_000;
const embeddedPagePath = '/app/marketing/embed';

export interface ReferralManifest {
  identity: ActivityIdentity;
  /** The page of the programme. It is missing if the service names one that may not act for the user. */
  entry_url?: string;
  reward_credits?: number;
}

interface ReferralDeps extends ActivityDeps {
  client: ServiceClient;
  isEnabled: () => boolean;
  policy: Pick<DesktopPromotionPolicy, 'resolveDesktopPromotionAdmission'>;
  readDeviceToken: () => string | undefined;
}

const unavailable = (message: string): CodedError =>
  new CodedError('REWARD_UNAVAILABLE', { message });

/** Asks the service about the referral programme. No answer is ever used for another identity than the one that asked. */
export class Referral {
  readonly #deps: ReferralDeps;

  constructor(deps: Partial<ReferralDeps> = {}) {
    this.#deps = {
      ...activityDeps,
      client: createMarketingClient(),
      isEnabled: isReferralEntryEnabled,
      policy: getDesktopPromotionPolicy(),
      readDeviceToken: readReferralNativeZuvo,
      ...deps,
    };
  }

  /** Returns whether the user has linked a personal cloud account. */
  async getReferralPersonalBinding(signal?: AbortSignal): Promise<boolean> {
    const capture = this.#begin();
    const request = { method: 'GET', path: marketingPaths.personalBinding, signal } as const;
    const answer = await this.#deps.client.call(guarded(request, capture), personalBindingSchema);
    return answer.is_bound;
  }

  /** Returns null while there is no programme for the user. */
  async getReferralManifest(signal?: AbortSignal): Promise<ReferralManifest | null> {
    const { client, isEnabled } = this.#deps;
    if (signal?.aborted) return null;
    const capture = captureMivatroIdentity(this.#deps);
    if (!isEnabled()) return null;
    const request = guarded(
      { method: 'GET', path: marketingPaths.referralManifest, signal, timeoutMs },
      capture,
    );
    const { desktop_entry_url: own, ...manifest } = await client.call(
      request,
      referralManifestSchema,
    );
    if (!isEnabled()) return null;
    const { identity } = capture;
    const address = own ?? new URL(embeddedPagePath, identity.apiOrigin).href;
    const entry = trustedMivatroEntry(address);
    return { ...manifest, identity, ...(entry && { entry_url: entry.href }) };
  }

  /** Finds out what the user gets as the guest of another user or, with `claim`, has it granted. */
  async getReferralNewcomer(
    claim: boolean,
    signal: AbortSignal | undefined,
    directVariant: string,
    shopResult = false,
    resumeRequestId?: string,
    receiptOnly = false,
  ): Promise<NewcomerBenefit & { identity: ActivityIdentity }> {
    const capture = this.#begin();
    const request: ServiceRequest = {
      method: 'POST',
      path: marketingPaths.newcomer(claim ? 'claim' : 'ensure'),
      query: { direct_variant: directVariant },
      json: {
        ...(shopResult && { shop_result: true }),
        ...(resumeRequestId !== undefined && { resume_request_id: resumeRequestId }),
        ...(receiptOnly && { receipt_only: true }),
      },
      signal,
      timeoutMs,
      ...(claim && { beforeSend: this.#captureGrant() }),
    };
    const answer = await this.#deps.client.call(guarded(request, capture), newcomerBenefitSchema);
    const { request_id: requestId, ...benefit } = answer;
    return { ...benefit, ...(requestId && { requestId }), identity: capture.identity };
  }

  /** Lets the user link a shop on the pages of the programme. Returns for whom. */
  async startReferralShopBinding(signal?: AbortSignal): Promise<ActivityIdentity> {
    const capture = this.#begin();
    const deviceToken = this.#deps.readDeviceToken();
    const headers = {
      Prefer: 'return=representation',
      ...(deviceToken && { 'native-zuvotoken': deviceToken }),
    };
    const { shopBinding: path } = marketingPaths;
    await this.#deps.client.send(
      guarded({ method: 'POST', path, json: {}, headers, signal, timeoutMs }, capture),
    );
    return capture.identity;
  }

  #begin(): ActivityCapture {
    const capture = captureMivatroIdentity(this.#deps);
    if (!this.#deps.isEnabled()) throw unavailable('Referral is unavailable');
    return capture;
  }

  /** Returns a check that throws unless the campaign still allows grants. */
  #captureGrant(): () => void {
    const { policy, isEnabled } = this.#deps;
    const { policyKey } = policy.resolveDesktopPromotionAdmission();
    return () => {
      const { config, policyKey: current } = policy.resolveDesktopPromotionAdmission();
      if (!config || !isEnabled()) throw unavailable('Newcomer grant is unavailable');
      if (current !== policyKey || !isPromotionActionEnabled(config, 'grant')) {
        throw new PromotionPolicyPausedError('Promotion policy does not allow grants');
      }
    };
  }
}

/** A request that fails instead of renewing the session, and whose answer counts only for the captured identity. */
function guarded(request: ServiceRequest, { assertCurrent }: ActivityCapture): ServiceRequest {
  return { ...request, assertCurrent, recoverUnauthorized: false };
}
