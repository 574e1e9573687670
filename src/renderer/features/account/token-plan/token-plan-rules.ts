import type { TokenPlanStatus } from '#shared/account/usage.ts';
import type { LabelKey } from '#shared/locale/page-texts.ts';
import { formatDecimal } from '../usage/usage-format.ts';

export type TokenPlanAction = 'manage' | 'bind' | 'purchase' | 'account' | 'retry';

/** How many credits of a token plan make one credit here. It must divide 100. */
export const TOKEN_PLAN_CONVERSION_RATE = 1;

const errorTexts = new Map<string | undefined, LabelKey>([
  ['SORVEL_ACCOUNT_NOT_BOUND', 'tokenPlan.accountRequired'],
  ['TOKEN_PLAN_UNAVAILABLE', 'tokenPlan.noPlan'],
  ['TOKEN_PLAN_AVAILABILITY_UNKNOWN', 'tokenPlan.queryFailed'],
  ['CONSUMPTION_CHANNEL_ACCOUNT_MISMATCH', 'tokenPlan.conflict'],
  ['CONSUMPTION_CHANNEL_CONFLICT', 'tokenPlan.conflict'],
]);

const actionsByReason = new Map<string | null | undefined, TokenPlanAction>([
  ['TOKEN_PLAN_ALREADY_BOUND', 'bind'],
  ['TOKEN_PLAN_UNAVAILABLE', 'purchase'],
  ['SORVEL_ACCOUNT_NOT_BOUND', 'account'],
]);

export function mapTokenPlanError(code: string | undefined): LabelKey {
  return errorTexts.get(code) ?? 'tokenPlan.operationFailed';
}

/** Returns what the card's button does. */
export function TokenPlanBinding(
  status: Pick<TokenPlanStatus, 'binding' | 'availability'> | undefined,
): TokenPlanAction {
  if (!status) return 'retry';
  const { bound, eligibility } = status.binding;
  if (bound) return 'manage';
  const canBind = eligibility
    ? eligibility.can_bind && !eligibility.reason
    : status.availability.state === 'not_checked';
  return canBind ? 'bind' : (actionsByReason.get(eligibility?.reason) ?? 'retry');
}

/** Converts the balance and rounds it half up to hundredths. Returns null if it is unknown. */
export function formatTokenPlanBalance(
  { state, total_credits_balance: balance }: TokenPlanStatus['balance'],
  locale: string,
): string | null {
  if (state !== 'available' || balance === undefined) return null;
  const [whole = '', decimals = ''] = balance.split('.');
  const scale = 10n ** BigInt(decimals.length);
  const converted = BigInt(whole + decimals) * BigInt(100 / TOKEN_PLAN_CONVERSION_RATE);
  const hundredths = (converted * 2n + scale) / (scale * 2n);
  const fraction = String(hundredths % 100n)
    .padStart(2, '0')
    .replace(/(?<!0)0+$/, '');
  return formatDecimal({ whole: hundredths / 100n, fraction }, locale);
}
