import { expect, test } from 'vitest';
import { RunningTurn } from '#main/lib/chat-sessions/turns/running-turn.ts';
import { readQuestions } from '#main/lib/permissions/interactions/questions.ts';
import type { PendingInteraction } from '#shared/chat-session/interactions.ts';
import { DEFAULT_TURN_POLICY } from '#shared/chat-session/turn-policy.ts';
import { testIdentityScope } from '#test/identity.ts';
import { applyDelegation, delegate, findChatAccount } from './delegation.ts';
import { questionAnswers, toInteractionResponse } from './task-responses.ts';

const request: PendingInteraction = {
  interactionKey: 'key',
  interactionId: 'call',
  subChatId: 'child',
  kind: 'permission',
  toolName: 'Bash',
  toolInput: {},
  registeredAt: 0,
  surfaceDetails: { title: 'Run', subject: 'make', isShown: true },
};
const free = { permissionMode: 'full_access', mode: 'agent', policy: DEFAULT_TURN_POLICY } as const;
const restricted = { ...DEFAULT_TURN_POLICY, disallowedTools: ['Bash'] };

test.each([
  ['its mode asks the user', { permissionMode: 'request_approval' }, {}],
  ['it only plans', { mode: 'plan' }, {}],
  ['it may not use the tool', { policy: restricted }, {}],
  ['it works for a guest', { policy: { ...DEFAULT_TURN_POLICY, requester: 'guest' } }, {}],
  ['a rule asks in every mode', {}, { isDemanded: true }],
  ['the call needs a confirmation', {}, { kind: 'confirmation' }],
] as const)('an agent can deny but not approve if %s', (_name, authority, change) => {
  const respond = (action: 'approve' | 'bypass' | 'deny') =>
    toInteractionResponse({ action }, [{ ...request, ...change }], { ...free, ...authority });
  expect(() => respond('approve')).toThrow('Only the user');
  expect(() => respond('bypass')).toThrow('Only the user');
  expect(respond('deny')).toMatchObject({ approved: false });
});

test('an agent approves what it could do itself', () => {
  expect(toInteractionResponse({ action: 'approve' }, [request], free)).toMatchObject({
    approved: true,
    scope: 'once',
  });
});

test('restrictions and the chat account travel down a chain of tasks, and the chain ends', async () => {
  const ids = { chatId: 'c', subChatId: 's', identityScope: testIdentityScope() };
  const account = { channelId: 'slack', senderId: 'U1' };
  const callerContext = { source: 'im', ...account };
  let turn = new RunningTurn({ ...ids, policy: restricted, callerContext });
  for (let depth = 0; depth < 3; depth++) {
    turn = new RunningTurn({
      ...ids,
      callerContext: { source: 'mcp', delegation: delegate(turn) },
    });
    turn.policy = await applyDelegation(DEFAULT_TURN_POLICY, turn);
  }
  expect(turn.policy.disallowedTools).toEqual(['Bash']);
  expect(findChatAccount(turn.callerContext)).toEqual(account);
  expect(() => delegate(turn)).toThrow('nested too deeply');
});

test.each(['owner', 'guest', 'schedule'] as const)(
  'a task that is started for the %s has no other rights',
  async (requester) => {
    const ids = { chatId: 'c', subChatId: 's', identityScope: testIdentityScope() };
    const policy = { ...DEFAULT_TURN_POLICY, requester };
    const delegation = delegate(new RunningTurn({ ...ids, policy }));
    const callerContext = { source: 'mcp', delegation };
    const started = new RunningTurn({ ...ids, source: 'mcp', callerContext });
    const base = { ...DEFAULT_TURN_POLICY, requester: 'application' } as const;
    expect((await applyDelegation(base, started)).requester).toBe(requester);
  },
);

test.each([
  [{ Size: 'Large' }, { 'Which size?': 'Large' }],
  [{ questions: [{ selectedOptions: ['Small'] }] }, { 'Which size?': 'Small' }],
  [{ Size: { selectedOptions: ['Small', 'Large'] } }, undefined],
  [{ Size: 'Large', 'Which size?': 'Small' }, undefined],
  [{ Colour: 'Red' }, undefined],
])('reads the answers %j', (response, expected) => {
  const questions = readQuestions('q', {
    questions: [{ question: 'Which size?', header: 'Size' }],
  });
  expect(questionAnswers(response, questions)).toEqual(expected);
});
