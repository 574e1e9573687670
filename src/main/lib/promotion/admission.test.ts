import { expect, test, vi } from 'vitest';
import type { DesktopPromotionConfig } from '#shared/profile/schema/promotion.ts';
import { DesktopPromotionPolicy } from './admission.ts';
import {
  benefitDiagnostic,
  resolveDesktopPromotionBindingRewardKind as resolveReward,
} from './benefits.ts';
import {
  parseDailyCheckInStatusResponse,
  parseInvitationCodeResponse,
  parseInvitationRewardsResponse,
} from './credits-growth-card.ts';

const campaign = { enabled: true, campaignId: 'spring' } as const;

interface Situation {
  environment?: string;
  isBundled?: boolean;
  isAllowed?: boolean;
  variables?: Record<string, string>;
  orgId?: string;
}

function open({ environment = 'production', orgId, ...situation }: Situation = {}) {
  const { isBundled = false, isAllowed = true, variables = {} } = situation;
  const own = (): DesktopPromotionConfig => campaign;
  const policy = new DesktopPromotionPolicy({
    profile: {
      desktopPromotion: {
        isAllowedByProfile: () => isAllowed,
        usesBundledRollout: () => isBundled,
        bundledConfig: own,
        config: own,
      },
    },
    getEnvironment: () => environment,
    variables,
  });
  const scope = { orgId, isCurrent: () => true };
  const deliver = policy.bindDesktopPromotionPolicy(scope);
  const read = () => policy.resolveDesktopPromotionAdmission();
  return { policy, scope, deliver, read, state: () => read().admission.state };
}

test.each<[string, Situation, unknown, string]>([
  ['an open campaign', {}, campaign, 'admitted'],
  [
    'a campaign that ends, whatever else it says',
    {},
    { ...campaign, admissionMode: 'drain', allowNewParticipants: true },
    'draining',
  ],
  ['no new participants', {}, { ...campaign, allowNewParticipants: false }, 'draining'],
  ['none', {}, null, 'disabled'],
  ['a malformed one', {}, { ...campaign, campaignId: 'no spaces' }, 'disabled'],
  ['one that the profile forbids', { isAllowed: false }, campaign, 'disabled'],
  ['an expired one', {}, { ...campaign, validUntil: '2020-01-01T00:00:00Z' }, 'disabled'],
  [
    'one that an organisation blocks',
    { orgId: 'harbour' },
    { ...campaign, organizationOverrides: [{ organizationId: 'harbour', action: 'block' }] },
    'disabled',
  ],
  ["the vendor's own staff", { orgId: 'torvane' }, campaign, 'disabled'],
  [
    'staff whom the campaign admits',
    { orgId: 'torvane' },
    { ...campaign, organizationOverrides: [{ organizationId: 'torvane', action: 'allow' }] },
    'admitted',
  ],
  [
    'the test deployment with its switch off',
    { environment: 'test', variables: { NUVIKWORK_DESKTOP_PROMOTION_DAILY: '0' } },
    campaign,
    'disabled',
  ],
])('%s', (_name, situation, value, expected) => {
  const { deliver, state } = open(situation);
  deliver(value);
  expect(state()).toBe(expected);
});

test('waits for the service, unless the profile brings its own campaign', () => {
  expect(open().state()).toBe('pending');
  expect(open({ isAllowed: false }).state()).toBe('disabled');
  expect(open({ environment: 'test' }).state()).toBe('disabled');
  const { policy, read, scope } = open({ isBundled: true });
  expect(read().admission).toMatchObject({ state: 'admitted', bundledRollout: true });
  const late = open();
  late.policy.bindDesktopPromotionPolicy({ isCurrent: () => true });
  late.deliver(campaign);
  expect(late.state()).toBe('pending');

  policy.reset();
  policy.setStartupScopeReader(() => scope);
  const before = read().admission.revision;
  policy.restoreStartupPolicy();
  policy.restoreStartupPolicy();
  expect(read().admission.revision).toBe(before + 1);
});

test('an earlier policy never replaces a later one, and a campaign ends at its time', () => {
  vi.useFakeTimers();
  const { deliver, state, read } = open();
  const validUntil = new Date(Date.now() + 60_000).toISOString();
  deliver({ ...campaign, policyVersion: 2, validUntil, disabledActions: ['grant', 'probe'] });
  const { policyKey } = read();
  deliver({ enabled: true, campaignId: 'older', policyVersion: 1 });
  expect(read().policyKey).toBe(policyKey);
  deliver({ ...campaign, policyVersion: 3, validUntil, disabledActions: ['probe', 'grant'] });
  expect(read().policyKey).toBe(policyKey);
  vi.setSystemTime(Date.parse(validUntil) + 1);
  expect(state()).toBe('disabled');
  vi.advanceTimersByTime(60_001);
  expect(read().admission.activityKey).toBeUndefined();
  vi.useRealTimers();
});

test('subscribers get credits, and everybody else a membership', () => {
  const now = Date.parse('2027-01-10T00:00:00Z');
  const next = '2027-01-11T00:00:00Z';
  const kindOf = (planTier?: string, nextDueDate?: string) =>
    resolveReward({ planTier, nextDueDate }, now);
  expect([kindOf('standard', next), kindOf(' premium ', next), kindOf('new', next)]).toEqual(
    Array(3).fill('credits'),
  );
  expect([
    kindOf('standard', '2027-01-09T00:00:00Z'),
    kindOf('standard', '2027-01-11'),
    kindOf('free', next),
    kindOf(' ', next),
    kindOf('standard'),
  ]).toEqual(Array(5).fill('membership'));
});

test('a benefit is logged without free texts and unknown fields', () => {
  const response = {
    message: 'Ann',
    data: { benefit: { credits: 5, type: 'credits', plan: 'for Ann only' }, claim_status: ['a'] },
    code: 'ok',
  };
  const diagnostic = {
    code: 'ok',
    data: { claim_status: '[array]', benefit: { type: 'credits', plan: '[redacted]', credits: 5 } },
  };
  expect(JSON.stringify(benefitDiagnostic(response))).toBe(JSON.stringify(diagnostic));
});

test('the credits card leaves out malformed numbers', () => {
  const rewards = [
    { rewards: { base: 10 } },
    { data: { rewards: { total: 0, base: 5 } } },
    { credits: -1 },
    { rewards: { milestone: 2, base: 'x' }, credits: 9 },
  ];
  expect(rewards.map((one) => parseInvitationRewardsResponse(one).credits)).toEqual([
    10,
    0,
    undefined,
    2,
  ]);
  const status = { status: 'AVAILABLE', rewardCredits: 1.5, currentStreakDays: 1.5 };
  expect(parseDailyCheckInStatusResponse({ data: status })).toEqual({
    dailyCheckIn: { status: 'AVAILABLE', rewardCredits: 1.5 },
  });
  expect(parseDailyCheckInStatusResponse({ status: 'SOON' })).toEqual({});
  const fallbackInviteUrl = 'https://example.com/{code}';
  const codeOf = (
    response: object,
    card = { inviteUrlTemplate: 'not a link', fallbackInviteUrl },
  ) => parseInvitationCodeResponse(response, card);
  expect(codeOf({ code: '', invitation_code: 'a b' })).toEqual({
    invitationCode: 'a b',
    inviteUrl: 'https://example.com/a%20b',
  });
  const noLinks = { inviteUrlTemplate: '', fallbackInviteUrl: 'javascript:alert({code})' };
  expect(codeOf({ code: 'a' }, noLinks)).toEqual({ invitationCode: 'a' });
});
