import * as z from 'zod';
import { validItems } from '#shared/valid-items.ts';

/** Where the marketing service answers. Both sides use these paths and schemas. */
export const marketingPaths = {
  availability: '/api/marketing/availability',
  claimStatus: '/api/marketing/benefits/claim-status',
  dailyCredits: '/api/marketing/daily-credits/claim',
  cloudProfile: '/api/v1/adapter/user/sorvel-profile-status',
  cloudAuthorization: '/user/v2/bind-account/bind-and-authorize/sorvel',
  personalBinding: '/api/marketing/v1/personal-sorvel-binding',
  referralManifest: '/api/marketing/v1/referral/manifest',
  newcomer: (action: 'ensure' | 'claim') => `/api/marketing/v1/referral/newcomer/${action}`,
  shopBinding: '/api/marketing/v1/referral/newcomer/shop-binding/start',
  tasks: '/api/marketing/tasks',
  task: (id: string) => `/api/marketing/tasks/${encodeURIComponent(id)}`,
  taskPrompt: (id: string) => `/api/marketing/tasks/${encodeURIComponent(id)}/prompt`,
} as const;

const id = z.string().min(1);

export const availabilitySchema = z.object({ campaign_id: z.string() });

/** Only a benefit that has not been claimed yet has this form. */
export const unclaimedBenefitSchema = z.object({ claim_status: z.literal('unclaimed') });

export const dailyCreditClaimSchema = z.object({
  status: z.enum(['granted', 'already_granted', 'unavailable']),
  credits: z.int().nonnegative().default(0),
});

export const cloudProfileSchema = z.union([
  z.object({ uid: id }),
  z.object({ error_code: id }).transform(({ error_code: errorCode }) => ({ errorCode })),
]);

export const cloudAuthorizationSchema = z.object({
  code: z.literal('ok'),
  data: z.object({ success: z.literal(true) }),
});

export const personalBindingSchema = z.object({ is_bound: z.boolean() });

export const referralManifestSchema = z.object({
  /** Opens the referral programme. */
  desktop_entry_url: z.string().optional(),
  /** What the user gets for each new user whom they invite. */
  reward_credits: z.int().positive().optional(),
});

export const newcomerBenefitSchema = z.object({
  status: z.enum([
    'none',
    /** The user must authorise their cloud account first. */
    'cloud_account_required',
    /** The user must link a shop first. */
    'shop_required',
    'available',
    'granted',
  ]),
  credits: z.int().positive().optional(),
  /** Continues the request after the user has linked a shop. */
  request_id: id.optional(),
});

export const marketingTaskListSchema = z.object({
  tasks: validItems(
    z.object({
      task_id: id,
      name: id,
      description: z.string().optional(),
      reward_points: z.int().positive().optional(),
      is_completed: z.boolean().default(false),
    }),
  ),
});

export const taskPromptSchema = z.object({
  prompt: id,
  attachments: z
    .array(z.object({ url: z.url({ protocol: /^https$/ }), name: id }))
    .max(20)
    .default([]),
});

export const taskDetailSchema = z.object({
  task_id: id,
  session_id: z.string(),
  latest_execution_status: z.string(),
  benefits: z.array(z.object({ benefit_type: z.string() })).default([]),
});
