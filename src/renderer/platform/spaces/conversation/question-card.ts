import * as z from 'zod/mini';
import { describeSchedule } from '#renderer/platform/locale/describe-schedule.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type {
  ApprovalDescription,
  InteractionResponse,
  PendingInteraction,
} from '#shared/chat-session/interactions.ts';
import { showApproval } from '#shared/chat-session/show-approval.ts';
import { cutText } from '#shared/cut-text.ts';
import { parseJson } from '#shared/json.ts';
import { MAX_REFUSAL_LENGTH, type SpaceInteraction } from '#shared/spaces/conversation.ts';
import {
  plannedWorkSchema,
  type QuestionComponent,
  questionSurfaceSchema,
  SCHEDULE_TOOL,
} from '#shared/spaces/question-card.ts';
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
  const surfaceDetails = showApproval(describeRequest(toolName, textOf('description')), t);
  return { ...common, kind: 'confirmation', toolName, surfaceDetails };
}

function describeRequest(toolName: string, subject: string): ApprovalDescription {
  if (toolName === 'SandboxNetworkAccess')
    return { title: t('spaceChat.question.website'), subject };
  const { data: planned } = z.safeParse(plannedWorkSchema, parseJson(subject));
  if (toolName !== SCHEDULE_TOOL || !planned)
    return { title: t('spaceChat.question.tool', { tool: toolName }), subject };
  const { name, instructions, schedule } = planned;
  return {
    icon: 'clock',
    title: t('cron.confirm.add', { name }),
    subject: instructions,
    details: [{ name: t('cron.form.when'), value: describeSchedule(schedule) }],
    summary: t('spaceChat.question.planned'),
  };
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
