import { expect, it } from 'vitest';
import { buildFeedbackIdentityFields } from './identity-fields.ts';

const identity = (orgId: string, associationId: string | null, associationType = 'tamblo') => ({
  target: 'biz' as const,
  orgId,
  associationType,
  associationId,
});

it('names the organisation in the messenger that belongs to the account', () => {
  const identities = [
    identity('other', 'corp-1'),
    identity('org', null),
    identity('org', 'corp-2', 'elsewhere'),
    identity('org', ' corp-3 '),
  ];
  expect(
    buildFeedbackIdentityFields({ orgId: ' org ', messengerUserId: 'uid', identities }),
  ).toEqual({ nuvikworkOrgId: 'org', tambloUid: 'uid', tambloCorpId: 'corp-3' });
});

it.each([
  [{ planId: 'subscription-cn-free' }, { paymentStatus: 'free' }],
  [{ planId: 'pro' }, { paymentStatus: 'paid' }],
  [{ planId: '  ', productName: ' ', sessionId: '' }, {}],
  [{ remainingCredits: 0 }, { remainingCredits: 0 }],
  [{ remainingCredits: Number.NaN, orgId: null }, {}],
])('turns %o into %o', (facts, fields) => {
  expect(buildFeedbackIdentityFields(facts)).toEqual(fields);
});
