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
  await expect(accept(inputWith('the title'))).rejects.toThrow('INVALID_REQUEST');
  await expect(submitWithAnnotationCheck(inputWith('the title'), accept)).resolves.toBeUndefined();
});

it('validates annotations again after they were masked', async () => {
  const eraseAll: SensitiveCheck = (input, proceed) =>
    proceed({ ...input, userMessageParts: [annotation('')] });
  await expect(submitWithAnnotationCheck(inputWith('secret'), accept, eraseAll)).rejects.toThrow(
    'invalid_annotation',
  );
});
