import { expect, it } from 'vitest';
import { toPlanNameLanguage } from '#renderer/platform/account/use-account-status.ts';
import { buildPlanExpirationInfo } from '#shared/account/plan-expiration.ts';
import { resolveCloudAccountBindingState, resolveProfileUser } from './profile/profile-rules.ts';
import { formatTokenPlanBalance, TokenPlanBinding } from './token-plan/token-plan-rules.ts';
import { formatCreditAmount, formatUtcDate, parseStrictDateTime } from './usage/usage-format.ts';
import { summarizeAccountUsage } from './usage/usage-summary.ts';

it.each([
  ['-0.5', 'en', '-0.5'],
  ['-0', 'en', '0'],
  ['-12345678901234567890.0100', 'en', '-12,345,678,901,234,567,890.01'],
  ['1234.05', 'pt-BR', '1.234,05'],
  ['1.23456', 'en', '—'],
  ['007', 'en', '—'],
])('formats the amount %s in %s', (text, locale, expected) => {
  expect(formatCreditAmount(text, locale)).toBe(expected);
});

it.each([
  ['12.345', '12.35'],
  ['12.300', '12.3'],
  ['12.004', '12'],
  ['1.005', '1.01'],
  ['999.999', '1,000'],
])('rounds the balance %s', (total_credits_balance, expected) => {
  expect(formatTokenPlanBalance({ state: 'available', total_credits_balance }, 'en')).toBe(
    expected,
  );
});

it.each([
  ['2024-02-29T10:00:00Z', true],
  ['2024-02-29T23:30-14:00', true],
  ['2025-02-29T10:00:00Z', false],
  ['2025-01-01T10:00:00+15:00', false],
  ['2025-01-01T10:00:00', false],
])('judges the time %s', (text, isValid) => {
  expect(parseStrictDateTime(text) !== null).toBe(isValid);
});

it('reads plan times as seconds or milliseconds, and far ones as "never"', () => {
  const dates = [1_700_000_000, 1e12, 1e12 - 1, 0].map((time) => formatUtcDate(time, 'none'));
  expect(dates).toEqual(['2023-11-14', '2001-09-09', 'none', 'none']);
  const now = 2e12;
  expect(buildPlanExpirationInfo(now + 1, now)).toMatchObject({
    remainingDays: 1,
    isExpired: false,
  });
  expect(buildPlanExpirationInfo(now, now)).toMatchObject({ remainingDays: 0, isExpired: true });
  expect(buildPlanExpirationInfo('9999-12-31')).toBeNull();
});

it('tells a missing quota from an empty one', () => {
  const usage = { userType: 'enterprise', availableCredits: 30 };
  expect(summarizeAccountUsage(usage, undefined, undefined)).toMatchObject({
    remaining: 30,
    totalUnavailable: true,
    unavailable: false,
  });
  expect(summarizeAccountUsage(usage, undefined, true)).toMatchObject({ unavailable: true });
});

it.each([
  [{ bound: true }, 'manage'],
  [{ bound: false }, 'bind'],
  [
    { bound: false, eligibility: { can_bind: false, reason: 'TOKEN_PLAN_UNAVAILABLE' } },
    'purchase',
  ],
  [{ bound: false, eligibility: { can_bind: true, reason: 'OTHER' } }, 'retry'],
])('chooses the action for the token plan %j', (binding, action) => {
  expect(TokenPlanBinding({ binding, availability: { state: 'not_checked' } })).toBe(action);
});

it.each([
  [' Pending ', true, 'pending'],
  [' Pending ', false, 'invalid'],
  ['revoked', true, 'requiresAccess'],
  ['unbound', true, 'invalid'],
  ['authenticated', true, 'invalid'],
])('shows the unauthenticated binding "%s" (bound: %s)', (status, isBound, state) => {
  expect(resolveCloudAccountBindingState({ status, isBound, isAuthenticated: false })).toBe(state);
});

it('falls back for a status that names nobody, and for an unknown language or code', () => {
  expect(resolveProfileUser({ loggedIn: true }, { name: 'Ann' })?.name).toBe('Ann');
  expect(resolveProfileUser({ loggedIn: false, userId: 'ann' }, undefined)).toBeNull();
  expect(['zh-HK', 'zh-SG', 'ja'].map(toPlanNameLanguage)).toEqual(['zh-TW', 'zh', 'en']);
});
