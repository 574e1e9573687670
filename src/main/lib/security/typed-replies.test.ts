import { expect, test } from 'vitest';
import { createTestPermissions } from '#main/lib/permissions/test/test-permissions.ts';
import type { InteractionResponse } from '#shared/chat-session/interactions.ts';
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
    const request = { subChatId: 'sub', toolName: 'Bash', toolInput: {}, toolUseId: 'call' };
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
