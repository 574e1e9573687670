import { WebClient } from '@slack/web-api';
import { t } from '#main/lib/desktop/language.ts';
import { untilAborted } from '#shared/async/abort.ts';
import { CodedError } from '#shared/errors.ts';
import type { PermissionAction } from '#shared/im-channels/channels.ts';
import { loadToken } from '../credentials/channel-credentials.ts';
import type { PermissionCardRequest } from '../framework/platform-adapter/permission-card.ts';
import type { PlatformRuntime } from '../framework/platform-adapter/platform-messaging.ts';
import type {
  ChannelSendResult,
  SendReplyParams,
} from '../framework/platform-adapter/send-reply.ts';
import type { ChannelRuntimeContext, PermissionCard } from '../framework/plugins/channel-plugin.ts';
import { assertDeliverableFile } from '../framework/media/deliverable-files.ts';
import { SocketModeConnection } from './connection/socket-mode-connection.ts';
import { readChannelId, readReplyContext } from './conversations.ts';
import { SlackIngress } from './inbound/slack-ingress.ts';
import { slackErrorCode } from './messages/error-details.ts';
import type { ChosenReplies } from './messages/block-kit.ts';
import { type OpenCard, SlackPermissionCards } from './messages/permission-cards.ts';
import {
  type MarkedMessage,
  RequestReactions,
  SLACK_EMOJI_CANCELLED,
  SLACK_EMOJI_FAILED,
  SLACK_EMOJI_SUCCESS,
} from './messages/reactions.ts';
import type { ReplyMessages } from './messages/reply-messages.ts';
import { createSlackReplySender, type SlackReplySender } from './messages/reply-sender.ts';
import { createClientOptions, isRefusal } from './slack-api.ts';

/** An error text begins with this sign. */
const warningSign = '\u26A0\uFE0F';

/** What goes on after a reconnect. */
export interface OngoingReplies {
  replies: Map<string, ReplyMessages>;
  marked: Map<string, MarkedMessage>;
  cards: Map<string, OpenCard>;
  uncertainCards: Set<string>;
  chosen: ChosenReplies;
}

export interface SlackRuntimeOptions {
  loadToken?: typeof loadToken;
  assertDeliverable?: typeof assertDeliverableFile;
  pingTimeoutMs?: number;
}

/** The connection to a workspace while the channel runs. */
export class SlackRuntime implements PlatformRuntime {
  readonly #context: ChannelRuntimeContext;
  readonly #cards: SlackPermissionCards;
  readonly #reactions: RequestReactions;
  readonly #connection: SocketModeConnection;
  readonly #ongoing: OngoingReplies;
  #sender: SlackReplySender | undefined;

  private constructor(
    context: ChannelRuntimeContext,
    tokens: { botToken: string; appToken: string },
    { pingTimeoutMs, assertDeliverable = assertDeliverableFile }: SlackRuntimeOptions,
    ongoing: OngoingReplies,
  ) {
    const { replies, marked, cards: open, uncertainCards: uncertain, chosen } = ongoing;
    const { log: logger, fetch, signal, channelId, config } = context;
    this.#context = context;
    this.#ongoing = ongoing;
    const clientOptions = createClientOptions(fetch, logger);
    const client = new WebClient(tokens.botToken, clientOptions);
    const sender = createSlackReplySender({
      webClient: client,
      logger,
      fetch,
      signal,
      replies,
      chosen,
      assertDeliverable: (file, { sourceSubChatId: subChatId }) =>
        context.run(() => assertDeliverable(file, { subChatId, channelId })),
    });
    this.#sender = sender;
    this.#reactions = new RequestReactions(sender, marked);
    this.#cards = new SlackPermissionCards({ client, logger, signal, open, uncertain });
    const { teamId, botUserId, teamName } = config as Record<string, string>;
    const ingress = new SlackIngress({
      context,
      client,
      bot: { teamId: teamId!, botUserId: botUserId!, botToken: tokens.botToken },
      teamName,
      cards: this.#cards,
      chosen,
      reactions: this.#reactions,
    });
    this.#connection = new SocketModeConnection({
      appToken: tokens.appToken,
      clientOptions,
      fetch,
      pingTimeoutMs,
      onEnvelope: (envelope) => void ingress.handle(envelope),
      report: (...status) => context.report(...status),
      onLost: (error) => this.#reportFailure(error),
    });
  }

  /** Connects to the workspace. Throws if the tokens are missing. */
  static async start(
    context: ChannelRuntimeContext,
    options: SlackRuntimeOptions,
    ongoing: OngoingReplies,
  ): Promise<SlackRuntime> {
    const { loadToken: load = loadToken } = options;
    const [botToken, appToken] = await Promise.all([load('bot'), load('app')]);
    if (!botToken || !appToken) {
      const message = t('channels.slack.error.tokensMissing');
      throw new CodedError('SLACK_TOKENS_MISSING', { message });
    }
    context.signal.throwIfAborted();
    const runtime = new SlackRuntime(context, { botToken, appToken }, options, ongoing);
    context.report('connecting');
    try {
      // Slack's client repeats some attempts for as long as they fail.
      await untilAborted(runtime.#connection.open(), context.signal);
    } catch (error) {
      runtime.#reportFailure(error);
    }
    return runtime;
  }

  async stop(reason: string): Promise<void> {
    // The user can also ask for a new connection.
    if (reason !== 'reconnect' && reason !== 'user') {
      this.#sender?.clearAllStreamingState();
      this.#ongoing.marked.clear();
      this.#ongoing.cards.clear();
    }
    this.#sender = undefined;
    await this.#connection.close();
  }

  async sendReply(params: SendReplyParams): Promise<ChannelSendResult> {
    if (!this.#sender) {
      this.#context.log.warn('Slack sendReply called while channel not running');
      return { ok: false, error: 'slack_channel_not_running' };
    }
    const result = await this.#sender.send(params);
    if (params.isFinal && params.turnComplete) {
      // The reply does not wait for the reaction.
      void this.#reactions.end(params.conversationId, {
        answeredTs: readReplyContext(params.replyContext)?.messageTs,
        isTurn: !params.skipCard,
        outcome: toReaction(params, result),
        isDelivered: result.ok,
      });
    }
    return result;
  }

  resetConversationStreamState(conversationId: string, subChatId: string): void {
    this.#sender?.resetStreamingState(readChannelId(conversationId), conversationId, subChatId);
  }

  sendPermissionCard(request: PermissionCardRequest): Promise<PermissionCard | null> {
    return this.#cards.send(request);
  }

  updatePermissionCard(
    { outTrackId }: PermissionCard,
    result: PermissionAction | 'expired',
  ): Promise<void> {
    return this.#cards.settle(outTrackId, result);
  }

  #reportFailure(error: unknown): void {
    const reason = slackErrorCode(error);
    if (isRefusal(error)) {
      const message = t('channels.slack.error.appTokenRefused', { reason });
      this.#context.report('failed', message, { needsUser: true });
    } else {
      this.#context.report('failed', t('channels.slack.error.offline', { reason }));
    }
  }
}

function toReaction({ text }: SendReplyParams, { ok }: ChannelSendResult): string {
  if (!ok || text.trimStart().startsWith(warningSign)) return SLACK_EMOJI_FAILED;
  return text === t('channels.reply.stopped') ? SLACK_EMOJI_CANCELLED : SLACK_EMOJI_SUCCESS;
}
