import * as z from 'zod';

const pathOf = (name: string) => (campaignId: string) =>
  `/api/marketing/v1/promotions/${encodeURIComponent(campaignId)}/${name}`;

/** The campaign's key in the namespace of operational content, which the application follows in any case. */
export const DESKTOP_PROMOTION_KEY = 'desktop-promotion';

/** The promotion service, below the product's API. */
export const promotionPaths = {
  eligibility: pathOf('eligibility'),
  catalogue: pathOf('catalogue'),
  /** `GET` returns the benefit, `POST` claims it. */
  benefit: pathOf('benefit'),
  probe: pathOf('probe'),
};

export const promotionEligibilitySchema = z.object({
  eligible: z.boolean(),
  /** Set for a member of an organisation whose personal identity may take part. */
  personal_identity: z.object({ expires_at: z.number() }).optional(),
});
export type PromotionEligibility = z.infer<typeof promotionEligibilitySchema>;

const id = z.string().min(1).max(200);

const promotionCaseSchema = z.object({
  id,
  title: z.string().min(1),
  summary: z.string().optional(),
  /** The request that the example answers. */
  prompt: z.string().min(1),
  material: z
    .object({
      caseUrl: z.url({ protocol: /^https?$/ }),
      size: z.int().positive(),
      sha256: z.string().regex(/^[0-9a-f]{64}$/),
    })
    .optional(),
  available: z.boolean().optional(),
});
export type PromotionCase = z.infer<typeof promotionCaseSchema>;

export const promotionCatalogueSchema = z.object({
  roles: z.array(z.object({ id, title: z.string().min(1), caseIds: z.array(id) })),
  cases: z.array(promotionCaseSchema),
});
export type PromotionCatalogue = z.infer<typeof promotionCatalogueSchema>;

export const promotionRewardKinds = ['credits', 'membership'] as const;
export type PromotionRewardKind = (typeof promotionRewardKinds)[number];

export const promotionBenefitSchema = z.object({
  campaign_id: z.string(),
  claim_status: z.enum(['unclaimed', 'claimed', 'granted']),
  benefit: z
    .object({
      type: z.enum(promotionRewardKinds),
      plan: z.string().optional(),
      months: z.number().optional(),
      credits: z.number().optional(),
      valid_days: z.number().optional(),
    })
    .optional(),
});
export type PromotionBenefit = z.infer<typeof promotionBenefitSchema>;

export const promotionClaimSchema = z.object({ reward_kind: z.enum(promotionRewardKinds) });

export const promotionProbeReportSchema = z.object({
  session_id: id,
  status: z.string().min(1),
  started_at: z.number(),
  ended_at: z.number(),
});
