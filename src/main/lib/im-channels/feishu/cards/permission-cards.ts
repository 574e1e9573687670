import type { PermissionAction } from '#shared/im-channels/channels.ts';
import type { CardPress, PermissionCard } from '../../framework/plugins/channel-plugin.ts';
import type { PermissionPresentation } from '../../framework/plugins/reply-records.ts';
import type { FeishuAnswer, FeishuApi } from '../api/feishu-api.ts';
import type { FeishuMessages, FeishuSendResult, FeishuTarget } from '../api/messages.ts';
import { translateCard } from './card-texts.ts';
import {
  buildPermissionCard,
  buildSettledPermissionCard,
  type PermissionButtonValue,
  type PermissionQuestion,
} from './permission-card.ts';

/** What the platform reports when somebody presses a button of a card. */
export interface CardActionEvent {
  operator?: { open_id?: string };
  context?: { open_chat_id?: string };
  action?: { value?: Partial<PermissionButtonValue> };
}

interface Deps {
  api: FeishuApi;
  messages: FeishuMessages;
  /** Returns whether the question was open and this user may answer it. */
  handleCardPress: (press: CardPress) => boolean;
}

/** Asks for permissions by cards with buttons. */
export class PermissionCards {
  readonly #deps: Deps;
  readonly #open = new Map<string, PermissionQuestion>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async send(
    target: FeishuTarget,
    presentation: PermissionPresentation,
    idempotencyKey?: string,
  ): Promise<{ result: FeishuSendResult; card: PermissionCard }> {
    const { requestId: outTrackId, title, subject, notes } = presentation;
    const question = { title, subject, notes };
    const content = buildPermissionCard(presentation);
    const message = { type: 'interactive', content } as const;
    const result = await this.#deps.messages.answer(target, message, { idempotencyKey });
    if (result.ok) this.#open.set(outTrackId, question);
    const activityId = result.ok ? result.messageId : undefined;
    return { result, card: { outTrackId, activityId, question } };
  }

  /** Returns what the platform shows in answer to the press: the settled card, or why nothing happened. */
  handlePress({ operator, context, action }: CardActionEvent): Record<string, unknown> | undefined {
    const { outTrackId: cardId, action: answer } = action?.value ?? {};
    if (!cardId || !answer || !operator?.open_id) return undefined;
    const isAccepted = this.#deps.handleCardPress({
      cardId,
      action: answer,
      conversationId: context?.open_chat_id ?? '',
      userId: operator.open_id,
    });
    const question = this.#open.get(cardId);
    if (!isAccepted) {
      const { content, i18n_content: i18n } = translateCard((t) => t('channels.card.notYours'));
      return { toast: { type: 'warning', content, i18n } };
    }
    this.#open.delete(cardId);
    if (!question) return undefined;
    return { card: { type: 'raw', data: buildSettledPermissionCard(question, answer) } };
  }

  async updatePermissionCard(
    { outTrackId, activityId, question }: PermissionCard,
    result: PermissionAction | 'expired',
  ): Promise<void> {
    this.#open.delete(outTrackId);
    if (!activityId) return;
    const card = buildSettledPermissionCard(question as PermissionQuestion, result);
    const content = JSON.stringify(card);
    const response = await this.#deps.api.call(
      `/im/v1/messages/${encodeURIComponent(activityId)}`,
      { method: 'PATCH', body: { content } },
    );
    const { code, msg } = (await response.json()) as FeishuAnswer;
    if (code !== 0) throw new Error(`The card was not updated: ${msg}`);
  }
}
