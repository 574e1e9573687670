import type { WebClient } from '@slack/web-api';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { createChannelInboundEnvelope } from '../../framework/plugins/inbound-envelope.ts';
import { createMessageDedup } from '../../framework/inbound/message-dedup.ts';
import type { ChannelRuntimeContext } from '../../framework/plugins/channel-plugin.ts';
import type { InboundMessage } from '../../framework/plugins/inbound-message.ts';
import type { SlackEnvelope } from '../connection/socket-mode-connection.ts';
import { readReplyContext } from '../conversations.ts';
import type { ChosenReplies } from '../messages/block-kit.ts';
import { collectSlackErrorDetails } from '../messages/error-details.ts';
import { publishSlackHomeView } from '../messages/home-view.ts';
import type { SlackPermissionCards } from '../messages/permission-cards.ts';
import type { RequestReactions } from '../messages/reactions.ts';
import {
  eventSchema,
  pressSchema,
  type SlackMessage,
  slashCommandSchema,
} from './incoming-events.ts';
import { KnownThreads } from './known-threads.ts';
import { type SlackBot, SlackMessageReader, toMessageId } from './message-reader.ts';
import { mentionsAnybody, mentionsUser } from './message-text.ts';
import { handlePress } from './presses.ts';
import { handleSlashCommand } from './slash-command-handler.ts';

/** Messages of people. Other subtypes report changes, deletions and who joined. */
const writtenSubtypes = new Set([undefined, 'file_share', 'thread_broadcast', 'me_message']);

export interface IngressDeps {
  context: ChannelRuntimeContext;
  client: WebClient;
  bot: SlackBot;
  teamName: string | undefined;
  cards: SlackPermissionCards;
  chosen: ChosenReplies;
  reactions: RequestReactions;
}

/** Receives what people do in the workspace, and hands what concerns the agent to the framework. */
export class SlackIngress {
  readonly reader: SlackMessageReader;
  readonly #deps: IngressDeps;
  readonly #threads: KnownThreads;
  /** Slack is impatient: while files download, it delivers their message again. */
  readonly #received = createMessageDedup({ ttlMs: 60 * 60_000 });
  /** Keeps the messages of a channel in their order. */
  readonly #order = new KeyedMutex();
  /** The commands whose threads are not known yet. */
  readonly #commands = new Set<Promise<void>>();

  constructor(deps: IngressDeps) {
    const { context, client, bot } = deps;
    this.#deps = deps;
    this.reader = new SlackMessageReader(context, client, bot);
    this.#threads = new KnownThreads(context.state);
  }

  /** Never throws. A message that was not accepted stays unacknowledged, so that Slack delivers it again. */
  async handle(envelope: SlackEnvelope): Promise<void> {
    const { type, body } = envelope;
    const { context } = this.#deps;
    try {
      if (type === 'slash_commands') {
        const command = slashCommandSchema.parse(body);
        const handled = handleSlashCommand(command, envelope, this, this.#deps);
        this.#commands.add(handled);
        await handled.finally(() => this.#commands.delete(handled));
        return;
      }
      if (type === 'interactive') {
        await envelope.ack();
        const press = pressSchema.safeParse(body);
        if (press.success) await handlePress(press.data, this, this.#deps);
        return;
      }
      if (type === 'events_api') await context.whenActive(() => this.#handleEvent(body));
      await envelope.ack();
    } catch (error) {
      if (context.signal.aborted) return;
      context.log.error('Failed to handle a Slack event', {
        type,
        details: collectSlackErrorDetails(error),
      });
    }
  }

  /** Hands a message to the agent and marks it until the answer is there. */
  async receive(message: InboundMessage): Promise<void> {
    const { context, reactions } = this.#deps;
    const { channelId = '', messageTs } = readReplyContext(message.replyContext) ?? {};
    if (message.conversationType === 'group') {
      await context.whenActive(() => this.#threads.add(message.conversationId));
    }
    if (messageTs) reactions.begin(message.conversationId, channelId, messageTs);
    try {
      await context.receive(createChannelInboundEnvelope(message));
      this.#received.markProcessed(message.messageId);
    } catch (error) {
      await reactions.end(message.conversationId, { answeredTs: messageTs });
      throw error;
    }
  }

  async #handleEvent(body: unknown): Promise<void> {
    const { data } = eventSchema.safeParse(body);
    if (!data) return;
    const { event } = data;
    const { client, teamName, context } = this.#deps;
    if (event.type === 'app_home_opened') {
      if (event.tab === 'home') {
        await publishSlackHomeView(client, event.user, teamName, context.log);
      }
    } else {
      await this.#order.run(event.channel, async () => {
        const id = toMessageId(event);
        if (this.#received.isProcessed(id)) return;
        // People can write into the thread of a command as soon as they see it.
        if (event.thread_ts) await Promise.allSettled(this.#commands);
        // The message before it may be the mention that brings the agent into the thread.
        if (this.#isForAgent(event)) await this.receive(await this.reader.read(event));
        else this.#received.markProcessed(id);
      });
    }
  }

  /**
   * In channels, the agent is addressed by a mention. In a thread that it takes part in, it also answers messages that
   * mention nobody.
   */
  #isForAgent(message: SlackMessage): boolean {
    const { botUserId } = this.#deps.bot;
    const { subtype, bot_id: botId, user, text, channel_type: type } = message;
    if (!writtenSubtypes.has(subtype) || botId || user === botUserId) return false;
    if (type === 'im' || mentionsUser(text, botUserId)) return true;
    const isThread = message.thread_ts !== undefined;
    const isKnown = isThread && this.#threads.has(this.reader.getConversationId(message));
    return isKnown && !mentionsAnybody(text);
  }
}
