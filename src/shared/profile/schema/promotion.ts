import * as z from 'zod';
import type { SchemaKit } from './kit.ts';

export type DesktopPromotionConfig = z.output<ReturnType<typeof buildDesktopPromotionConfigSchema>>;

const desktopPromotionActionSchema = z.lazy(() => z.enum(['identity', 'probe', 'grant']));

/** Builds the schema of a promotion campaign and its admission rules. */
export function buildDesktopPromotionConfigSchema({ object, text, flag, integer }: SchemaKit) {
  const id = text.trim().regex(/^[A-Za-z0-9_-]{1,64}$/);
  const organization = object({
    organizationId: text.trim().min(1).max(128),
    action: z.enum(['block', 'allow']),
  });
  const enabled = object({
    enabled: z.literal(true),
    campaignId: id,
    startupScreenId: id.optional(),
    admissionMode: z.enum(['open', 'drain']).optional(),
    allowNewParticipants: flag.optional(),
    organizationOverrides: z
      .array(organization)
      .max(100)
      .refine(
        (overrides) =>
          new Set(overrides.map(({ organizationId }) => organizationId)).size === overrides.length,
        '组织 ID 不能重复',
      )
      .optional(),
    disabledActions: z.array(desktopPromotionActionSchema).optional(),
    policyVersion: integer(0).optional(),
    validUntil: z.iso.datetime({ offset: true }).optional(),
  });
  return z.discriminatedUnion('enabled', [object({ enabled: z.literal(false) }), enabled]);
}
