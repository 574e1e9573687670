import type { ChatPostMessageArguments, KnownBlock, WebClient } from '@slack/web-api';
import { t } from '#main/lib/desktop/language.ts';
import type { PermissionAction } from '#shared/im-channels/channels.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { PermissionCardRequest } from '../../framework/platform-adapter/permission-card.ts';
import type { PermissionCard } from '../../framework/plugins/channel-plugin.ts';
import { readReplyContext, type SlackReplyContext } from '../conversations.ts';
import { collectSlackErrorDetails } from './error-details.ts';
import { findPosted, postMessage, toMetadata, updateMessage } from './web-calls.ts';

export const permissionActionId = 'permission:';
const actions = [
  ['allow', 'channels.permission.actionAllow', 'primary'],
  ['deny', 'channels.permission.actionDeny', 'danger'],
  ['stop', 'channels.permission.actionStop', undefined],
] as const;
const verdicts = {
  allow: 'channels.card.allowed',
  deny: 'channels.card.denied',
  stop: 'channels.card.stopped',
} as const;

export interface OpenCard {
  channel: string;
  ts: string;
  conversationId: string;
  question: KnownBlock[];
  text: string;
}

interface Deps {
  client: WebClient;
  logger: CategoryLogger;
  signal: AbortSignal;
  /** The cards that nobody has answered, by their ids. */
  open: Map<string, OpenCard>;
  /** The requests whose cards Slack may have accepted although the connection broke. */
  uncertain: Set<string>;
}

/** Asks for permissions with buttons. */
export class SlackPermissionCards {
  readonly #deps: Deps;
  readonly #open: Map<string, OpenCard>;

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#open = deps.open;
  }

  /** Returns null if the card was not delivered. */
  async send(request: PermissionCardRequest): Promise<PermissionCard | null> {
    const context = readReplyContext(request.replyContext);
    if (!context) return null;
    const { channelId: channel, threadTs } = context;
    const text = request.title;
    const question = buildQuestion(request);
    const buttons = actions.map(([id, label, style]) => ({
      type: 'button' as const,
      text: { type: 'plain_text' as const, text: t(label) },
      action_id: permissionActionId + id,
      ...(style && { style }),
    }));
    const ts = await this.#postOnce(request.toolUseId, context, {
      channel,
      text,
      ...(threadTs && { thread_ts: threadTs }),
      blocks: [...question, { type: 'actions', elements: buttons }],
    });
    if (!ts) return null;
    const outTrackId = cardIdOf(channel, ts);
    const { conversationId } = request;
    this.#open.set(outTrackId, { channel, ts, conversationId, question, text });
    return { outTrackId, activityId: ts, thread: threadTs };
  }

  getConversationId(cardId: string): string | undefined {
    return this.#open.get(cardId)?.conversationId;
  }

  /** Shows who has answered, in place of the buttons. */
  answer(cardId: string, action: PermissionAction, userId: string): Promise<void> {
    return this.#close(cardId, t(verdicts[action], { name: `<@${userId}>` }));
  }

  /** Shows how a request ended that was not answered on its card. */
  settle(cardId: string, result: PermissionAction | 'expired'): Promise<void> {
    return this.#close(cardId, t(`channels.card.settled.${result}`));
  }

  /** Tells somebody why their press had no effect. Only they see it. */
  async refuse(place: { channel: string; user: string; thread_ts?: string }): Promise<void> {
    try {
      const text = t('channels.card.notYours');
      await this.#deps.client.chat.postEphemeral({ ...place, text });
    } catch (error) {
      const details = collectSlackErrorDetails(error);
      this.#deps.logger.warn('Failed to explain a refused press on Slack', { details });
    }
  }

  /** Returns the card's timestamp. A second card would leave the first one with buttons that do nothing. */
  async #postOnce(
    id: string,
    context: SlackReplyContext,
    message: ChatPostMessageArguments,
  ): Promise<string | undefined> {
    const { client, uncertain, logger } = this.#deps;
    try {
      const posted = uncertain.has(id) && (await findPosted(client, context, id));
      if (posted) return posted;
    } catch (error) {
      const details = collectSlackErrorDetails(error);
      logger.warn('Failed to look for a permission card on Slack', { details });
      return undefined;
    }
    const result = await postMessage(this.#deps, { ...message, metadata: toMetadata(id) });
    if (result.ok) return result.ts;
    if (result.isUncertain) uncertain.add(id);
    return undefined;
  }

  async #close(cardId: string, verdict: string): Promise<void> {
    const card = this.#open.get(cardId);
    if (!card) return;
    this.#open.delete(cardId);
    const { channel, ts, text, question } = card;
    const outcome = {
      type: 'context' as const,
      elements: [{ type: 'mrkdwn' as const, text: verdict }],
    };
    await updateMessage(this.#deps, { channel, ts, text, blocks: [...question, outcome] });
  }
}

export function cardIdOf(channel: string, ts: string): string {
  return `${channel}:${ts}`;
}

/** No part of these blocks is read as markup. */
function buildQuestion({ title, subject, notes }: PermissionCardRequest): KnownBlock[] {
  const plain = (text: string): KnownBlock[] =>
    text ? [{ type: 'section', text: { type: 'plain_text', text }, expand: true }] : [];
  const code = { type: 'text' as const, text: subject };
  return [
    ...plain(title),
    ...plain(notes),
    ...(subject
      ? [
          {
            type: 'rich_text' as const,
            elements: [{ type: 'rich_text_preformatted' as const, elements: [code] }],
          },
        ]
      : []),
  ];
}
