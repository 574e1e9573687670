import * as z from 'zod';

const actionSchema = z.object({
  label: z.string().min(1),
  action: z.enum(['switch-model', 'open-url', 'dismiss', 'dismiss-later']),
  payload: z.record(z.string(), z.unknown()).optional(),
});

const contentSchema = z.object({
  title: z.string().min(1),
  description: z.string().default(''),
  primaryAction: actionSchema,
  secondaryAction: actionSchema.optional(),
});

/** A banner that announces a campaign. Parsing fills in the defaults. */
export const campaignBarSchema = z.object({
  id: z.string().min(1),
  startAt: z.iso.datetime().optional(),
  endAt: z.iso.datetime().optional(),
  campaignId: z.string().optional(),
  trackingTag: z.string().optional(),
  severity: z.enum(['primary', 'warning', 'info']).default('primary'),
  fatigue: z
    .object({
      /** How long the bar stays hidden after the user has put it aside. */
      cooldownHours: z.int().positive().default(24),
      maxImpressions: z.int().positive().default(3),
    })
    .optional(),
  imageSrc: z.url().optional(),
  content: z
    .object({ zh: contentSchema.optional(), en: contentSchema.optional() })
    .refine(({ zh, en }) => zh ?? en, { error: 'content 至少需要 zh 或 en 一种语言' }),
});

export type CampaignBar = z.infer<typeof campaignBarSchema>;
