import * as z from 'zod/mini';
import { describeRequest } from '#renderer/platform/cloud-tasks/describe-request.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { InteractionResponse, PendingInteraction } from '#shared/chat-session/interactions.ts';
import { showApproval } from '#shared/chat-session/show-approval.ts';
import { cutText } from '#shared/cut-text.ts';
import { parseJson } from '#shared/json.ts';
import { MAX_REFUSAL_LENGTH, type SpaceInteraction } from '#shared/spaces/conversation.ts';
import { type QuestionComponent, questionSurfaceSchema } from '#shared/spaces/question-card.ts';
import type { ConversationMessage } from '../watch/conversation-messages.ts';
import {
  type AskHumanCard,
  parseAskHumanRpcMessage,
  readAskHumanStructuredContent,
} from './ask-human.ts';

type Field = Extract<QuestionComponent, { component: 'ChoicePicker' | 'TextField' }>;
type Reply = SpaceInteraction['reply'];

/** A question of the assistant that a member has not answered yet. */
export interface OpenQuestion extends AskHumanCard {
  messageId: string;
  components: readonly QuestionComponent[];
}

/** Returns the open question in a message. Returns undefined for every other message. */
export function readOpenQuestion(message: ConversationMessage): OpenQuestion | undefined {
  const card = readAskHumanStructuredContent(message);
  if (!card) return undefined;
  const components = card.a2ui.split('\n').flatMap((line) => {
    const { data } = z.safeParse(questionSurfaceSchema, parseJson(line));
    return data?.updateComponents.components ?? [];
  });
  return components.length > 0 ? { ...card, messageId: message.messageId, components } : undefined;
}

/** Describes a question for the cards that ask in every other conversation. */
export function toInteraction(
  { outputId, components }: OpenQuestion,
  conversationId: string,
): PendingInteraction {
  const common = {
    interactionKey: outputId,
    interactionId: outputId,
    subChatId: conversationId,
    registeredAt: 0,
    toolInput: {},
  };
  const fields = components.filter(isField);
  if (fields.length > 0) {
    return {
      ...common,
      kind: 'question',
      toolName: 'AskUserQuestion',
      questions: fields.map((field) => ({
        questionId: `${outputId}:${field.id}`,
        responseKey: questionIdOf(field),
        question: field.label,
        header: field.header,
        options: optionsOf(field),
        multiSelect: field.component === 'ChoicePicker' && field.variant === 'multipleSelection',
      })),
    };
  }
  const textOf = (wanted: string): string =>
    components.flatMap((each) =>
      each.component === 'Text' && each.id === wanted ? [each.text] : [],
    )[0] ?? '';
  const toolName = textOf('title');
  const subject = textOf('description');
  const described = describeRequest(toolName, subject);
  const title = t('spaceChat.question.tool', { tool: toolName });
  const surfaceDetails = showApproval(described ?? { title, subject }, t);
  return { ...common, kind: 'confirmation', toolName, surfaceDetails };
}

/** Turns the response to a card into the reply that the space takes. */
export function toReply(
  { components }: OpenQuestion,
  response: Extract<InteractionResponse, { kind: 'approval' }>,
): Reply {
  const wanted = response.approved ? 'allow' : 'deny';
  const button = components.find((each) => each.component === 'Button' && each.id === wanted);
  if (button?.component === 'Button') {
    const read = parseAskHumanRpcMessage(button.action.event.context.message);
    const { reply = { kind: 'cancel' } as const } = read ?? {};
    const text = cutText(response.message ?? '', MAX_REFUSAL_LENGTH);
    return reply.kind === 'select' && text ? { ...reply, text } : reply;
  }
  if (!response.approved) return { kind: 'cancel' };
  const given = (response.updatedInput?.answers ?? {}) as Record<string, string | string[]>;
  const answers = components.filter(isField).map((field) => {
    const questionId = questionIdOf(field);
    const values = [given[questionId] ?? []].flat().map((text) => valueOf(field, text));
    return { questionId, values };
  });
  return { kind: 'question', answers };
}

function isField(component: QuestionComponent): component is Field {
  return component.component === 'ChoicePicker' || component.component === 'TextField';
}

/** The path in the card is "/" and the id. */
function questionIdOf({ value }: Field): string {
  return value['@path'].slice(1);
}

function optionsOf(field: Field) {
  return field.component === 'ChoicePicker' ? field.options : [];
}

function valueOf(field: Field, text: string): string {
  return optionsOf(field).find(({ label }) => label === text)?.value ?? text;
}
