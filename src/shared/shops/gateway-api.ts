import * as z from 'zod';
import { isHttpsUrl } from '../profile/urls.ts';

/** The key of the remote configuration that switches the shops on. */
export const MERCHANT_SHOPS_KEY = 'component:MerchantShops';

/** The paths of the merchant gateway, below `ecommerceApiPath`. */
export const merchantPaths = {
  shops: '/merchants/shops',
  evidence: '/merchants/evidence',
  verifications: '/merchants/verifications',
  verificationResult: '/merchants/verifications/result',
  reward: '/merchants/reward',
};

const text = z.string().max(500);
const id = z.string().min(1).max(200);

export const merchantOfferSchema = z.object({
  platforms: z.array(z.object({ id, name: id })).max(50),
  reward: text.optional(),
});

/** Pages show the address, so it must not lead to anything but a picture of a website. */
const previewUrl = z
  .string()
  .refine((value) => value === '' || isHttpsUrl(value))
  .catch('');

export const evidenceSchema = z.object({ id, previewUrl });

/** What the service knows about a shop. Other fields, such as tokens of a platform, are never taken over. */
export const cloudShopSchema = z.object({
  cloudId: id,
  platform: id,
  platformName: text.default(''),
  name: text,
  /** "unverified", "reviewing", "unknown", "passed", "rejected" and others. */
  verification: id,
  failureReason: text.optional(),
  evidence: evidenceSchema.optional(),
});

export const platformVerificationSchema = z.object({
  id,
  /** The page on which the user proves that the shop is theirs. */
  url: z.string().refine(isHttpsUrl),
});

export const verificationResultSchema = z.object({
  /** "pending" until the user has decided. */
  verification: id,
  failureReason: text.optional(),
  shop: cloudShopSchema
    .omit({ verification: true, failureReason: true, platformName: true })
    .optional(),
});

/** How far the reward is. Its status is "succeeded" once the user has it. */
export const rewardProgressSchema = z.object({ orderId: id, status: id });

export const shopSubmissionSchema = z.object({
  /** Missing for a new shop. */
  cloudId: id.optional(),
  platformName: text,
  name: text,
  evidenceId: id,
});

export const rewardRequestSchema = z.object({ cloudId: id, entry: text, utmSource: text });

export type Evidence = z.infer<typeof evidenceSchema>;
export type CloudShop = z.infer<typeof cloudShopSchema>;
export type PlatformVerification = z.infer<typeof platformVerificationSchema>;
export type VerificationResult = z.infer<typeof verificationResultSchema>;
export type RewardProgress = z.infer<typeof rewardProgressSchema>;
export type ShopSubmission = z.infer<typeof shopSubmissionSchema>;
export type RewardRequest = z.infer<typeof rewardRequestSchema>;
