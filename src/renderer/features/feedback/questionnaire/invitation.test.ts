import { expect, it } from 'vitest';
import { createNpsInvitationLoader, validateNpsResponse } from './invitation.ts';

const labels = { title: 'Rating', comment: 'Comment', submit: 'Send' };
const form = { formId: 'f', question: 'How was it?', scoreOptions: [], reasonGroups: [] };
const prepared = { should_show: true, invitation_id: 'r', form_id: 'f' };

function load(prepare: unknown, npsForm: unknown, signal?: AbortSignal) {
  const api = async ({ operation }: { operation: string }) =>
    operation === 'prepare' ? prepare : npsForm;
  return createNpsInvitationLoader(api, labels)({ requestId: 'feedback', signal });
}

it('asks only what the service has approved', async () => {
  expect(await load({ should_show: false }, form)).toEqual({ kind: 'deny' });
  expect(await load(prepared, null)).toEqual({ kind: 'deny' });
  expect(await load(prepared, form)).toMatchObject({
    kind: 'allow',
    invitation: { responseId: 'r', revision: 0, labels: { ...labels, question: form.question } },
  });
  await expect(load({ should_show: true, form_id: 'f' }, form)).rejects.toThrow('is missing');
  await expect(load(prepared, { ...form, formId: 'g' })).rejects.toThrow('form changed');
  await expect(load(prepared, form, AbortSignal.abort(new Error('Left')))).rejects.toThrow('Left');
});

const response = {
  responseId: 'r',
  revision: 1,
  status: 'SUBMITTED',
  score: 5,
  comment: '',
  reasonOptionIds: ['a'],
};

it.each([
  ['another questionnaire', { responseId: 's' }],
  ['no score', { score: null }],
  ['a score of 0', { score: 0 }],
  ['a score of 6', { score: 6 }],
  ['a negative revision', { revision: -1 }],
  ['another status', { status: 'OPEN' }],
  ['a reason that is no text', { reasonOptionIds: [1] }],
])('refuses a stored answer with %s', (_case, change) => {
  expect(() => validateNpsResponse({ ...response, ...change }, 'r')).toThrow('does not match');
});

it('accepts a complete answer, and one that was only begun', () => {
  expect(validateNpsResponse(response, 'r')).toEqual(response);
  const begun = { ...response, status: 'ISSUED', score: null };
  expect(validateNpsResponse(begun, 'r')).toEqual(begun);
});
