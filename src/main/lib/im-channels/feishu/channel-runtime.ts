import { trackingService } from '#main/lib/observability/tracking-service.ts';
import { t } from '#main/lib/desktop/language.ts';
import { untilAborted } from '#shared/async/abort.ts';
import { waitAtMost } from '#shared/async/deadline.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { IM_CHANNEL_EVENTS } from '#shared/tracking-events/im-channels.ts';
import { createChannelInboundEnvelope } from '../framework/plugins/inbound-envelope.ts';
import { RecentResults } from '../framework/platform-adapter/recent-results.ts';
import type { ChannelRuntimeContext } from '../framework/plugins/channel-plugin.ts';
import { assertDeliverableFile } from '../framework/media/deliverable-files.ts';
import { registerPermissionCardDelivery } from '../framework/platform-adapter/permission-card-deliveries.ts';
import type { FeishuAddresses, FeishuBrand } from './api/addresses.ts';
import { type FeishuBot, feishuGetBotInfo } from './api/bot-info.ts';
import { FeishuApi } from './api/feishu-api.ts';
import { FeishuMessages, type FeishuTarget } from './api/messages.ts';
import { TypingReactions } from './api/typing-reactions.ts';
import { FeishuUserNames } from './api/user-names.ts';
import { FeishuCardController } from './cards/card-controller.ts';
import { CardKit } from './cards/card-kit.ts';
import { type CardActionEvent, PermissionCards } from './cards/permission-cards.ts';
import { readFeishuConfig } from './channel-config.ts';
import { probeFeishuWsEndpoint } from './connection/endpoint-probe.ts';
import { FeishuLongConnection } from './connection/long-connection.ts';
import { type FeishuMessageEvent, FeishuMessageReader } from './inbound/message-reader.ts';
import { FeishuReplies } from './replies/feishu-replies.ts';
import { GrowingReplies } from './replies/growing-replies.ts';

const appIdForm = /^cli_[0-9a-f]{16}$/i;
/** Stopping must not wait long for a platform that may be out of reach. */
const abortCardsLimitMs = 2000;

/** What the framework decides about replies. */
export interface ReplyGuards {
  /** Returns the file's real path. Throws if the chat may not receive it. */
  assertDeliverable?: typeof assertDeliverableFile;
  /** Tells which card asks for a permission. */
  registerPermissionCard?: typeof registerPermissionCardDelivery;
}

interface Options extends ReplyGuards {
  context: ChannelRuntimeContext;
  brand: FeishuBrand;
  addresses: FeishuAddresses;
}

/** One started channel: its connection and everything that answers over it. */
export class FeishuChannelRuntime {
  readonly replies: FeishuReplies;
  readonly permissionCards: PermissionCards;
  readonly #context: ChannelRuntimeContext;
  readonly #api: FeishuApi;
  readonly #typing: TypingReactions;
  readonly #growing: GrowingReplies;
  readonly #reader: FeishuMessageReader;
  readonly #connection: FeishuLongConnection;
  /** Ends later than the context's signal, so that open cards can still be marked as stopped. */
  readonly #requests = new AbortController();
  readonly #receiving = new KeyedMutex();
  readonly #received = new RecentResults<true>();
  #bot?: Promise<FeishuBot | null>;

  constructor({
    context,
    brand,
    addresses,
    assertDeliverable = assertDeliverableFile,
    registerPermissionCard = registerPermissionCardDelivery,
  }: Options) {
    this.#context = context;
    const { channelId, fetch, log, mediaDirectory } = context;
    const { appId, appSecret } = readFeishuConfig(context.config);
    const { signal } = this.#requests;
    const api = new FeishuApi({ brand, appId, appSecret, addresses, fetch, log, signal });
    const messages = new FeishuMessages(api);
    const cardKit = new CardKit({ api, messages });
    const createCard = (target: FeishuTarget) =>
      new FeishuCardController({ api, cardKit, target, trackCreated });
    this.#api = api;
    this.#typing = new TypingReactions(api);
    this.#growing = new GrowingReplies({ createCard, log });
    this.permissionCards = new PermissionCards({
      api,
      messages,
      handleCardPress: (press) => context.handleCardPress(press),
    });
    this.replies = new FeishuReplies({
      channelId,
      api,
      messages,
      typing: this.#typing,
      growing: this.#growing,
      permissionCards: this.permissionCards,
      createCard,
      registerPermissionCard: (requestId, card) =>
        registerPermissionCard(channelId, requestId, card),
      assertDeliverable: (file, subChatId) => assertDeliverable(file, { subChatId, channelId }),
    });
    this.#reader = new FeishuMessageReader({
      channelId,
      api,
      userNames: new FeishuUserNames(api),
      getBot: () => this.#getBot(),
      mediaDirectory,
    });
    this.#connection = new FeishuLongConnection({
      appId,
      appSecret,
      addresses,
      fetch,
      log,
      handlers: {
        'im.message.receive_v1': (event: FeishuMessageEvent) => this.#receive(event),
        'card.action.trigger': (event: CardActionEvent) => this.permissionCards.handlePress(event),
      },
      report: (status) => context.report(status),
      onRefused(reason, needsUser) {
        const text = t('channels.feishu.error.refused', { reason });
        context.report('failed', text, { needsUser });
      },
    });
  }

  /** Throws an error with the reason for the user if the platform can't be reached. */
  async start(): Promise<void> {
    const { config, fetch, signal } = this.#context;
    const { appId, appSecret } = readFeishuConfig(config);
    // The platform's library ignores an application id of another form without an error.
    if (!appIdForm.test(appId)) {
      this.#context.report('failed', t('channels.feishu.error.appId'), { needsUser: true });
      return;
    }
    this.#context.report('connecting');
    const { addresses } = this.#api;
    const probing = probeFeishuWsEndpoint({ appId, appSecret, addresses, fetch });
    const probe = await untilAborted(probing, signal);
    if ('connectionError' in probe) {
      const reason = probe.connectionError;
      throw new Error(t('channels.feishu.error.unreachable', { reason }));
    }
    if (!probe.ok) {
      const reason = `${probe.status} ${probe.body}`;
      throw new Error(t('channels.feishu.error.refused', { reason }));
    }
    await this.#connection.open();
    void this.#storeBotName();
  }

  async stop(): Promise<void> {
    await this.#connection.close();
    await waitAtMost(abortCardsLimitMs, this.#growing.abortAll());
    this.#requests.abort();
  }

  cleanupTyping(conversationId: string): Promise<void> {
    const queueKey = `${this.#context.channelId}:${conversationId}`;
    return this.#typing.removeTypingReaction({ queueKey });
  }

  resetConversationStreamState(conversationId: string, subChatId: string): void {
    this.#growing.resetConversationStreamState(conversationId, subChatId);
  }

  /** The platform delivers a message again if this rejects. Files must not let a later message overtake. */
  #receive(event: FeishuMessageEvent): Promise<void> {
    const { chat_id: chatId, message_id: messageId } = event.message;
    return this.#receiving.run(chatId, async () => {
      // The platform is impatient: while files download, it delivers their message again.
      if (this.#received.get(messageId)) return;
      const message = await this.#reader.read(event);
      if (message) await this.#context.receive(createChannelInboundEnvelope(message));
      this.#received.set(messageId, true);
    });
  }

  /** The settings show the robot by its name. */
  async #storeBotName(): Promise<void> {
    const { config, log } = this.#context;
    try {
      const botName = (await this.#getBot())?.app_name;
      if (botName && botName !== config.botName) {
        await this.#context.saveConfig({ ...config, botName });
      }
    } catch (error) {
      log.warn('Failed to store the name of the robot', error);
    }
  }

  async #getBot(): Promise<FeishuBot | null> {
    const bot = await (this.#bot ??= feishuGetBotInfo(this.#api));
    if (!bot) this.#bot = undefined;
    return bot;
  }
}

function trackCreated({ channel_id }: { channel_id: string }): void {
  trackingService.track({ event_type: IM_CHANNEL_EVENTS.CARD_CREATED, channel_id });
}
