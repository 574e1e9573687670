import { expect, test } from 'vitest';
import { createTestPermissions } from '#main/lib/permissions/test/test-permissions.ts';
import type { InteractionResponse } from '#shared/chat-session/interactions.ts';
import { CodedError } from '#shared/errors.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import type { submitWithSensitiveCheck } from './sensitive-data.ts';
import { respondWithSensitiveCheck } from './typed-replies.ts';

const protectKeys = (async (message, _sender, proceed) => {
  const parts = message.userMessageParts?.map((part) =>
    part.type === 'text' ? { ...part, text: part.text.replaceAll(/sk-\w+/g, 'TOKEN') } : part,
  );
  return proceed({ ...message, userMessageParts: parts });
}) as typeof submitWithSensitiveCheck;

test.each<[string, Partial<Extract<InteractionResponse, { kind: 'approval' }>>, object]>([
  ['a refusal', { approved: false, message: 'No, it is sk-new' }, { message: 'No, it is TOKEN' }],
  [
    'answers',
    { updatedInput: { questions: 1, answers: { Which: ['Old', 'sk-new'], Why: 'sk-why' } } },
    { updatedInput: { questions: 1, answers: { Which: ['Old', 'TOKEN'], Why: 'TOKEN' } } },
  ],
  ['a plain approval', {}, { approved: true }],
])('the secrets in %s are protected before the agent gets it', (_name, typed, expected) =>
  runWithTestIdentity(async () => {
    openTestDatabase();
    const { interactions, approvals, pending } = createTestPermissions();
    const surfaceDetails = { title: 'Run a command', subject: 'ls' };
    const call = { subChatId: 'sub', toolName: 'Bash', toolInput: {}, interactionId: 'call' };
    const request = { ...call, kind: 'permission' as const, surfaceDetails };
    const settled = approvals.registerPendingApproval(request, new AbortController().signal);
    const toolUseId = pending()[0]!.interactionKey;
    const response = { kind: 'approval' as const, toolUseId, approved: true, ...typed };
    const respond = () =>
      respondWithSensitiveCheck(response, { origin: 'local' }, approvals, protectKeys);
    expect(await respond()).toBe(true);
    expect(await settled).toMatchObject(expected);
    expect(interactions.snapshot()).toEqual([]);
    expect(await respond()).toBe(false);
  }),
);

test('an answer from a chat app that cannot be protected is refused, so that the agent goes on', () =>
  runWithTestIdentity(async () => {
    openTestDatabase();
    const { approvals, pending } = createTestPermissions();
    const request = { subChatId: 'sub', toolName: 'AskUserQuestion', toolInput: {} };
    const { signal } = new AbortController();
    const settled = approvals.registerPendingApproval(
      { ...request, kind: 'question', questions: [], approvals: { answeredBy: 'source' } },
      signal,
    );
    const toolUseId = pending()[0]!.interactionKey;
    const updatedInput = { answers: { 0: 'sk-new' } };
    const refuse = () => Promise.reject(new CodedError('SENSITIVE_SUBMISSION_DENIED'));
    await respondWithSensitiveCheck(
      { kind: 'approval', toolUseId, approved: true, updatedInput },
      { origin: 'im', isUnattended: true, surface: 'slack' },
      approvals,
      refuse,
    );
    expect(await settled).toMatchObject({
      approved: false,
      message: expect.stringContaining('not passed on'),
      decisionSurface: 'slack',
    });
  }));
