import { expect, it } from 'vitest';
import type { UserMessagePart } from '#shared/messages/parts.ts';
import {
  assertApprovedAnnotationSubmission,
  type SubmittedTurnInput,
} from '../turns/accept-turn-input.ts';
import { type SensitiveCheck, submitWithAnnotationCheck } from './annotation-check.ts';

const annotation = (description: string): UserMessagePart => ({
  type: 'data-annotation',
  data: { schemaVersion: 1, annotationId: 'a', source: { type: 'description', description } },
});
const inputWith = (description: string): SubmittedTurnInput => ({
  chatId: 'chat',
  subChatId: 'conversation',
  prompt: '',
  cwd: '',
  mode: 'agent',
  userMessageParts: [annotation(description)],
});
const accept = async (input: SubmittedTurnInput) => assertApprovedAnnotationSubmission(input);

it('lets the session service accept only annotations that passed the check', async () => {
  await expect(accept(inputWith('the title'))).rejects.toMatchObject({ code: 'INVALID_REQUEST' });
  await expect(
    submitWithAnnotationCheck('submit-message', inputWith('the title'), {}, accept),
  ).resolves.toBeUndefined();
});

it('validates annotations again after they were masked', async () => {
  const submitWithSensitiveCheck: SensitiveCheck = (_kind, input, proceed) =>
    proceed({ ...input, userMessageParts: [annotation('')] });
  await expect(
    submitWithAnnotationCheck(
      'submit-message',
      inputWith('secret'),
      { submitWithSensitiveCheck },
      accept,
    ),
  ).rejects.toThrow('invalid_annotation');
});

it.each([
  ['create-chat', undefined, 'reserved'],
  ['create-chat', 'own', 'own'],
  ['submit-message', undefined, undefined],
] as const)('%s with the message id %s submits under %s', async (kind, userMessageId, expected) => {
  const input = { submissionId: 'reserved', userMessageId };
  expect(
    await submitWithAnnotationCheck(kind, input, {}, async (checked) => checked.userMessageId),
  ).toBe(expected);
});
