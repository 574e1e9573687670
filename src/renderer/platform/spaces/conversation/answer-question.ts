import { toast } from '#renderer/platform/design/toast.tsx';
import { joinNames } from '#renderer/platform/locale/format.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { RpcApi } from '#renderer/platform/rpc/rpc-api.ts';
import type { InteractionResponse } from '#shared/chat-session/interactions.ts';
import {
  type AskHumanFieldError,
  mapAskHumanSubmissionResult,
  readA2uiPathLabels,
} from './ask-human.ts';
import { type OpenQuestion, toReply } from './question-card.ts';
import type { ShownSpace, SpaceMessages } from './space-messages.ts';

interface Deps {
  rpc: Pick<RpcApi['collaboration'], 'submitInteraction'>;
  messages: SpaceMessages;
  space: ShownSpace;
}

/**
 * Answers a question of the assistant. Returns false if somebody else has answered it before. Throws an `AbortError` if it is
 * still open, after telling the user why.
 */
export async function answerQuestion(
  { rpc, messages, space }: Deps,
  question: OpenQuestion,
  response: Extract<InteractionResponse, { kind: 'approval' }>,
): Promise<boolean> {
  const { outputId, a2ui } = question;
  const { contextId, conversationId } = await messages.whenLoaded();
  const reply = toReply(question, response);
  const interaction = { spaceId: space.id, conversationId, outputId, reply };
  const answer = await rpc.submitInteraction.mutate({ contextId, interaction });
  const outcome = answer
    ? mapAskHumanSubmissionResult({ status: answer.status, body: answer.payload, outputId })
    : ({ kind: 'unknown' } as const);
  switch (outcome.kind) {
    case 'accepted':
      return true;
    case 'conflict':
      toast.info(t('spaceChat.question.taken'), { id: outputId });
      return false;
    case 'invalid':
      return refuse(describeErrors(outcome.errors, readA2uiPathLabels(a2ui)));
    case 'forbidden':
      return refuse(t('spaceChat.question.forbidden'));
    case 'unknown':
      return refuse(t('spaceChat.question.unknown'));
  }
}

function refuse(text: string): never {
  toast.error(text, { id: text });
  throw new DOMException('The answer was not taken', 'AbortError');
}

function describeErrors(
  errors: readonly AskHumanFieldError[],
  labels: ReadonlyMap<string, string>,
): string {
  const named = errors.map(({ path, field }) => labels.get(path) ?? field);
  if (named.length === 0) return t('spaceChat.question.invalid');
  return t('spaceChat.question.invalidField', { question: joinNames(named) });
}
