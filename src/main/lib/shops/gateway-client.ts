import * as z from 'zod';
import type { Lease } from '#main/lib/system/lease.ts';
import {
  cloudShopSchema,
  type Evidence,
  evidenceSchema,
  type CloudShop,
  merchantPaths,
  type PlatformVerification,
  platformVerificationSchema,
  type RewardProgress,
  rewardProgressSchema,
  type RewardRequest,
  type ShopSubmission,
  type VerificationResult,
  verificationResultSchema,
} from '#shared/shops/gateway-api.ts';
import { isRecord } from '#shared/json.ts';
import type {
  EcommerceRequest,
  FetchEcommerceApi,
} from '#main/lib/reference-kits/market/ecommerce-api.ts';
import { MerchantError } from './errors.ts';
import type { EvidenceFile } from './evidence.ts';

const uploadTimeoutMs = 2 * 60_000;

/** What the merchant gateway does for the signed-in user. Every failure is a `MerchantError`. */
export interface MerchantGateway {
  listShops(): Promise<CloudShop[]>;
  /** Has the platform prepare the page on which the user proves that a shop is theirs. */
  prepareKibuyVerification(platform: string, signal: AbortSignal): Promise<PlatformVerification>;
  readVerification(id: string, signal: AbortSignal): Promise<VerificationResult>;
  /** Returns the id of the picture, with an address at which the service shows it, if it does. */
  uploadEvidence(file: EvidenceFile): Promise<Evidence>;
  /** Has a shop reviewed. A repeated request with the same evidence adds no second shop. */
  submitShop(shop: ShopSubmission): Promise<CloudShop>;
  /** Returns null until the user has asked for the reward. */
  progress(): Promise<RewardProgress | null>;
  claimReward(request: RewardRequest): Promise<RewardProgress>;
}

/** Nothing is sent or returned once the lease has ended. */
export function createGatewayClient(fetchApi: FetchEcommerceApi, lease: Lease): MerchantGateway {
  const call = async <Answer>(
    path: string,
    schema: z.ZodType<Answer>,
    request: EcommerceRequest = {},
  ): Promise<Answer> => {
    lease.assertCurrent();
    const beforeSend = lease.assertCurrent;
    const result = await lease.wait(fetchApi(path, { ...request, beforeSend }));
    if (!result.ok) {
      const code = isRecord(result.data) ? result.data.code : undefined;
      if (code === 'limit' || code === 'busy') throw new MerchantError(code);
      const isRefused = [400, 403, 404, 409].includes(result.status);
      throw new MerchantError(isRefused ? 'invalid' : 'unavailable');
    }
    const { data, error } = schema.safeParse(result.data);
    if (error) throw new MerchantError('unavailable', { cause: error });
    return data;
  };
  return {
    listShops: () => call(merchantPaths.shops, z.array(cloudShopSchema), { method: 'GET' }),
    prepareKibuyVerification: (platform, signal) =>
      call(merchantPaths.verifications, platformVerificationSchema, { body: { platform }, signal }),
    // The id lets anybody open the page, so it is not part of the address, which is logged.
    readVerification: (id, signal) =>
      call(merchantPaths.verificationResult, verificationResultSchema, { body: { id }, signal }),
    async uploadEvidence({ name, bytes, contentType }) {
      const formData = new FormData();
      formData.append('file', new File([new Uint8Array(bytes)], name, { type: contentType }));
      try {
        return await call(merchantPaths.evidence, evidenceSchema, {
          formData,
          timeoutMs: uploadTimeoutMs,
        });
      } catch (error) {
        if (!(error instanceof MerchantError)) throw error;
        throw new MerchantError('upload_failed', { cause: error });
      }
    },
    submitShop: (body) => call(merchantPaths.shops, cloudShopSchema, { body }),
    progress: () => call(merchantPaths.reward, rewardProgressSchema.nullable(), { method: 'GET' }),
    claimReward: (body) => call(merchantPaths.reward, rewardProgressSchema, { body }),
  };
}
