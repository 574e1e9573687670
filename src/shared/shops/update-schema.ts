import * as z from 'zod';

const id = z.string().min(1).max(200);
const name = z.string().trim().min(1).max(100);

export const evidencePreviewSchema = z.object({
  type: z.literal('readEvidencePreview'),
  shopId: id,
  evidenceId: id,
});

/** Has the user pick a picture that shows whose a shop is. */
export const evidencePickSchema = z.object({ type: z.literal('pickEvidence') });

export const shopUpdateSchema = z.discriminatedUnion('type', [
  /** Asks the service how far the reviews and the reward are. */
  z.object({ type: z.literal('refresh') }),
  /** Starts an attempt to have a platform confirm a shop. */
  z.object({ type: z.literal('authorize'), attemptId: id, platform: id }),
  z.object({ type: z.literal('checkAuthorization'), attemptId: id }),
  z.object({ type: z.literal('cancelAuthorization'), attemptId: id }),
  /** Enters a shop, or changes the one with that id, and has it reviewed. */
  z.object({
    type: z.literal('saveShop'),
    shopId: id.optional(),
    platformName: name,
    name,
    evidenceId: id,
  }),
  z.object({
    type: z.literal('claimReward'),
    shopId: id,
    entry: id,
    utmSource: z.string().max(200).default(''),
  }),
]);

/** Everything that pages ask about shops. */
export const updateSchema = z.discriminatedUnion('type', [
  evidencePreviewSchema,
  evidencePickSchema,
  ...shopUpdateSchema.options,
]);

export type ShopUpdate = z.infer<typeof shopUpdateSchema>;
export type MerchantUpdate = z.infer<typeof updateSchema>;
