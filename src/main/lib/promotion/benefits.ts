import type * as z from 'zod';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { PromotionRewardKind } from '#shared/promotion/service-api.ts';

const diagnosticKeys = [
  'code',
  'data',
  'campaign_id',
  'claim_status',
  'benefit',
  'type',
  'plan',
  'months',
  'credits',
  'valid_days',
];
const safeText = /^[A-Za-z0-9_:.+-]{1,100}$/;

/** Reduces a response about a benefit to what may be logged. */
export function benefitDiagnostic(value: unknown): unknown {
  if (value === null || typeof value === 'boolean' || typeof value === 'number') return value;
  if (typeof value === 'string') return safeText.test(value) ? value : '[redacted]';
  if (Array.isArray(value)) return '[array]';
  if (typeof value !== 'object') return `[${typeof value}]`;
  const fields = new Map<string, unknown>(Object.entries(value));
  return Object.fromEntries(
    diagnosticKeys.flatMap((key) =>
      fields.has(key) ? [[key, benefitDiagnostic(fields.get(key))]] : [],
    ),
  );
}

/** Returns the checked response, and logs it without anything personal. */
export function parseBenefit<Benefit>(
  schema: z.ZodType<Benefit>,
  response: unknown,
  operation: string,
  log: Pick<CategoryLogger, 'info' | 'warn'> = createCategoryLogger('DesktopPromotion'),
): Benefit {
  const diagnostic = benefitDiagnostic(response);
  const { data, error } = schema.safeParse(response);
  if (error) {
    const issues = error.issues.map(({ path, code, message }) => ({
      path: path.join('.'),
      code,
      message,
    }));
    log.warn('Desktop promotion benefit response invalid', { operation, diagnostic, issues });
    throw error;
  }
  log.info('Desktop promotion benefit response', { operation, diagnostic });
  return data;
}

/** The personal plan of each tier that the account service names. */
const personalPlans: ReadonlyMap<string, string> = new Map([
  ['free', 'personalFree'],
  ['local', 'personalFree'],
  ['standard', 'personalStandard'],
  ['premium', 'personalPremium'],
  ['ultra', 'personalUltra'],
]);
const paidPlans: ReadonlySet<string | undefined> = new Set(['personalStandard', 'personalPremium']);
const dayAndTime = /^\d{4}-\d{2}-\d{2}T/;

/** Subscribers get credits, and everybody else a membership. */
export function resolveDesktopPromotionBindingRewardKind(
  { planTier, nextDueDate }: { planTier?: string | null; nextDueDate?: string | null },
  now = Date.now(),
): PromotionRewardKind {
  const tier = planTier?.trim();
  if (!tier || !nextDueDate || !dayAndTime.test(nextDueDate)) return 'membership';
  if (personalPlans.has(tier) && !paidPlans.has(personalPlans.get(tier))) return 'membership';
  return Date.parse(nextDueDate) > now ? 'credits' : 'membership';
}
