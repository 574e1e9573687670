import { AuthError } from '#main/auth/auth-error.ts';
import { getOpenApiBaseUrl } from '#main/auth/api/base-urls.ts';
import { createServiceClient, type ServiceClient } from '#main/auth/api/service-client.ts';
import { mobileAppDownloadGate } from '#main/lib/config/gates/catalogue.ts';
import type { Gate } from '#main/lib/config/gates/gate.ts';
import {
  availabilitySchema,
  cloudAuthorizationSchema,
  cloudProfileSchema,
  dailyCreditClaimSchema,
  marketingPaths,
  unclaimedBenefitSchema,
} from '#shared/rewards/service-api.ts';
import type * as z from 'zod';
import { type ActivityAccount, type ActivityDeps, activityDeps } from './activity-identity.ts';
import { createMarketingClient } from './marketing-client.ts';

type MobileDownloadGate = Pick<
  Gate<{ enabled: boolean; campaignId: string | null }>,
  'get' | 'onChange'
>;

/** Returns whether the user can still get the reward for using the app on their phone. */
export async function shouldShowMobileDownloadReward(
  campaignId: string,
  assertCurrent: () => void,
  client: ServiceClient = createMarketingClient(),
  gate: MobileDownloadGate = mobileAppDownloadGate,
): Promise<boolean> {
  const policy = gate.get();
  if (!policy.enabled || policy.campaignId !== campaignId) return false;
  const assertRequest = (): void => {
    assertCurrent();
    if (gate.get() !== policy) throw new Error('Download campaign changed');
  };
  const changed = new AbortController();
  const stopListening = gate.onChange(() => changed.abort());
  const get = (path: string) => ({
    method: 'GET' as const,
    path,
    query: { campaign_id: campaignId },
    assertCurrent: assertRequest,
    recoverUnauthorized: false,
    signal: changed.signal,
  });
  try {
    const available = await client.call(get(marketingPaths.availability), availabilitySchema);
    if (available.campaign_id !== campaignId) return false;
    const { data } = await client.send(get(marketingPaths.claimStatus));
    return unclaimedBenefitSchema.safeParse(data).success;
  } catch {
    assertCurrent();
    return false;
  } finally {
    stopListening();
  }
}

/** Has the credits of the day granted. Callers check themselves for whom. */
export class DailyCreditNoticeClient {
  readonly #client: ServiceClient;

  constructor(client = createMarketingClient({ baseUrl: getOpenApiBaseUrl })) {
    this.#client = client;
  }

  claim({ beforeSend }: { beforeSend?: () => void } = {}): Promise<
    z.infer<typeof dailyCreditClaimSchema>
  > {
    const { dailyCredits: path } = marketingPaths;
    return this.#client.call({ method: 'POST', path, beforeSend }, dailyCreditClaimSchema);
  }
}

type CloudProfileStatus = z.infer<typeof cloudProfileSchema>;

/** Has the service authorise the cloud account that belongs to the user's personal identity. */
export class CloudAccount {
  readonly #deps: Pick<ActivityDeps, 'accounts'> & { client: ServiceClient };

  constructor(deps: Partial<Pick<ActivityDeps, 'accounts'> & { client: ServiceClient }> = {}) {
    this.#deps = {
      accounts: activityDeps.accounts,
      // The answers' own codes decide here.
      client: createServiceClient({ baseUrl: activityDeps.getApiOrigin }),
      ...deps,
    };
  }

  /** Returns the user's cloud account, or why it is unknown. */
  async getSorvelAccountProfileStatus(signal?: AbortSignal): Promise<CloudProfileStatus> {
    const { accounts, client } = this.#deps;
    try {
      const token = await accounts().ensureFreshAccessToken({ signal });
      if (!token) return { errorCode: 'UNAUTHORIZED' };
    } catch (error) {
      if (error instanceof AuthError) return { errorCode: error.code };
      throw error;
    }
    const { cloudProfile: path } = marketingPaths;
    return client.call(
      { method: 'GET', path, recoverUnauthorized: false, signal },
      cloudProfileSchema,
    );
  }

  /** Returns a check that throws unless this user still works with their confirmed personal identity. */
  capturePersonalIdentity(userId: string): () => void {
    const { accounts } = this.#deps;
    const manager = accounts();
    const user = manager.getUser();
    const assertCurrent = (): void => {
      if (
        accounts() === manager &&
        user &&
        manager.getUser() === user &&
        isPersonal(manager, userId)
      )
        return;
      const message = 'Sorvel binding requires the current verified personal identity';
      throw new AuthError('UNAUTHORIZED', message);
    };
    assertCurrent();
    return assertCurrent;
  }

  /** Throws an `AuthError` unless the service confirms the authorisation of exactly this cloud account. */
  async reauthorizeCurrentSorvelAccount(
    userId: string,
    uid: string,
    signal?: AbortSignal,
  ): Promise<void> {
    const assertCurrent = this.capturePersonalIdentity(userId);
    const status = await this.getSorvelAccountProfileStatus(signal);
    assertCurrent();
    if (!('uid' in status) || status.uid !== uid) {
      const message = 'Current Sorvel account could not be confirmed';
      throw new AuthError('IDENTITY_SELECTION_REQUIRED', message);
    }
    const { data } = await this.#deps.client.send({
      method: 'POST',
      path: marketingPaths.cloudAuthorization,
      json: { uid },
      assertCurrent,
      recoverUnauthorized: false,
      signal,
    });
    if (cloudAuthorizationSchema.safeParse(data).success) return;
    throw new AuthError('MALFORMED_RESPONSE', 'Sorvel authorization was not confirmed');
  }
}

function isPersonal(manager: ActivityAccount, userId: string): boolean {
  return (
    manager.getUser()?.id === userId &&
    manager.isAuthenticated() &&
    manager.isIdentityCalibrated() &&
    manager.getActiveIdentity()?.target === 'c'
  );
}
