import path from 'node:path';
import * as z from 'zod';
import { creditsGrowthCardValueSchema } from '#shared/promotion/credits-card.ts';
import { promotionBenefitSchema } from '#shared/promotion/service-api.ts';
import { parseJson } from '#shared/json.ts';
import { desktopPromotionConfigSchema } from '#shared/profile/schema/standalone.ts';
import { readFileIfExists } from '../core/private-file.ts';

const id = z.string().min(1);

const promotionSchema = z.strictObject({
  /** What the application's remote configuration says about the campaign. */
  campaign: desktopPromotionConfigSchema,
  roles: z.array(z.strictObject({ id, title: id, caseIds: z.array(id) })),
  cases: z.array(
    z.strictObject({
      id,
      title: id,
      summary: z.string().optional(),
      prompt: id,
      /** A package of demo tasks in the folder `marketing` of the state folder. */
      package: z.string().regex(/^[\w-][\w.-]*$/),
    }),
  ),
  /** What users get: subscribers credits, and others a membership. */
  benefits: z.strictObject({
    credits: promotionBenefitSchema.shape.benefit.unwrap(),
    membership: promotionBenefitSchema.shape.benefit.unwrap(),
  }),
});

const creditsCardSchema = z.strictObject({
  card: creditsGrowthCardValueSchema,
  /** Credits for each day on which a user checks in. */
  checkInCredits: z.int().positive().optional(),
});

const taskSchema = z.strictObject({
  id,
  name: id,
  description: z.string().optional(),
  prompt: id,
  attachments: z
    .array(z.strictObject({ url: z.url({ protocol: /^https$/ }), name: id }))
    .max(20)
    .optional(),
  points: z.int().positive().optional(),
});

const marketingSchema = z.strictObject({
  promotion: promotionSchema.optional(),
  creditsCard: creditsCardSchema.optional(),
  /** Users may invite others, who get a welcome gift. The gift also needs a promotion, which allows grants. */
  referral: z
    .strictObject({
      rewardCredits: z.int().positive().optional(),
      newcomerCredits: z.int().positive().optional(),
      /** Gives the gift only to those who link a shop. */
      needsShop: z.boolean().default(false),
    })
    .optional(),
  /** Tasks for which users get points. */
  tasks: z.array(taskSchema).optional(),
  /** The campaign that rewards users who use the app on their phone. */
  mobileDownload: z.strictObject({ campaignId: id }).optional(),
  /** Credits for each day on which a user opens the application. */
  dailyCredits: z.int().positive().optional(),
  /** The parameters of each campaign under which installations are distributed, by its id. */
  attribution: z.record(z.string(), z.record(z.string(), z.string())).optional(),
});

export type Marketing = z.infer<typeof marketingSchema>;

/** Returns what `marketing.json` configures, or undefined without that file. */
export function readMarketing(folder: string): Marketing | undefined {
  const file = path.join(folder, 'marketing.json');
  const text = readFileIfExists(file);
  if (text === undefined) return undefined;
  const { data, error } = marketingSchema.safeParse(parseJson(text));
  if (error) throw new Error(`${file} is damaged; repair or delete it.\n${z.prettifyError(error)}`);
  return data;
}
