import { decryptFile } from '@wecom/aibot-node-sdk';
import { delay } from '#shared/async/abort.ts';
import { waitAtMost, withDeadline } from '#shared/async/deadline.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { errorMessage } from '#shared/errors.ts';
import { createAutoReplyContext } from '../../framework/platform-adapter/auto-reply-context.ts';
import type {
  ChannelRuntimeContext,
  RunningChannel,
} from '../../framework/plugins/channel-plugin.ts';
import { bindFetch } from '../../framework/runtime/bound-fetch.ts';
import type { assertDeliverableFile } from '../../framework/media/deliverable-files.ts';
import type {
  DeliveryOutcome,
  FinalMessageRequest,
  LiveMessageRequest,
} from '../../framework/plugins/reply-records.ts';
import type { WecomMcp } from '../mcp/wecom-mcp.ts';
import { sendAutoReply } from './auto-reply.ts';
import type { WecomBotClient, WsFrame } from './bot-client.ts';
import { BotConnection } from './bot-connection.ts';
import { createMediaDownload } from './download.ts';
import { EnterChatDeduper } from './enter-chat-deduper.ts';
import { WecomInboundMedia } from './inbound-media.ts';
import { WecomInboundMessages } from './inbound-messages.ts';
import { WecomReplies } from './replies.ts';
import { type UserListState, type UserNameCache, WecomUserNames } from './user-names.ts';
import { handleEnterChat, type WelcomeHost } from './welcome.ts';

interface Options {
  mcp: WecomMcp;
  track: (event: { event_type: string; [property: string]: unknown }) => Promise<unknown>;
  assertDeliverableFile: typeof assertDeliverableFile;
}

/** A message does not wait longer for the name of its sender. */
const nameLimitMs = 500;
const acceptDelaysMs = [1000, 5000, 15_000];
const finishingLimitMs = 2000;

/** Connects one WeCom bot: receives its messages and answers them. */
export class WecomBotRuntime implements RunningChannel {
  readonly #context: ChannelRuntimeContext;
  readonly #botId: string;
  readonly #connection: BotConnection;
  readonly #replies: WecomReplies;
  readonly #inbound: WecomInboundMessages;
  readonly #names: WecomUserNames;
  readonly #nameCache: UserNameCache = new Map();
  readonly #nameState: UserListState = { lastFetchedAt: 0, refreshing: false };
  readonly #welcomes: WelcomeHost;
  readonly #conversations = new KeyedMutex();
  readonly #stopProvider: () => Promise<void>;
  #activeClient: WecomBotClient | undefined;

  constructor(context: ChannelRuntimeContext, options: Options) {
    const { mcp, track, assertDeliverableFile } = options;
    const { config, fetch, log, mediaDirectory, signal, state } = context;
    const { botId, secret, wsUrl } = config as { botId: string; secret: string; wsUrl?: string };
    const connection = new BotConnection({ botId, secret, wsUrl }, context);
    this.#context = context;
    this.#botId = botId;
    this.#connection = connection;
    this.#replies = new WecomReplies({ connection, track, assertDeliverableFile, log });
    this.#names = new WecomUserNames({
      callTool: (name, input) => context.run(() => mcp.callTool(name, input, signal)),
      assertLookupActivation: () => context.run(() => {}),
      log,
    });
    this.#inbound = new WecomInboundMessages({
      media: new WecomInboundMedia({ mediaDirectory, log }),
      download: createMediaDownload({ fetch: bindFetch(fetch, signal), decryptFile, wsUrl }),
      resolveUserName: (userId) => this.#resolveUserName(userId),
    });
    this.#welcomes = {
      getActiveClient: () => this.#activeClient,
      state,
      track,
      deduper: new EnterChatDeduper(),
    };
    this.#stopProvider = mcp.start(botId, secret, (step) => context.run(step));
    // The first message does not have to wait for the names then.
    connection.client.on('authenticated', () => {
      void mcp.refresh().then(() => this.#names.fetchUserList(this.#nameCache, this.#nameState));
    });
    this.#connect();
  }

  async stop(): Promise<void> {
    this.#activeClient = undefined;
    await waitAtMost(finishingLimitMs, this.#replies.endStreams());
    this.#connection.close();
    await this.#stopProvider();
  }

  async send(request: FinalMessageRequest): Promise<DeliveryOutcome> {
    const { presentation } = request;
    if (presentation.kind !== 'auto-reply') return this.#replies.send(request);
    const isShown = await sendAutoReply(createAutoReplyContext(request, presentation), {
      getActiveClient: () => this.#activeClient,
      log: this.#context.log,
    });
    const reason = isShown ? 'shown_in_stream' : 'stream_unavailable';
    return { status: 'suppressed', receipts: [], reason };
  }

  updateLive(request: LiveMessageRequest): Promise<DeliveryOutcome> {
    return this.#replies.updateLive(request);
  }

  #connect(): void {
    const { client } = this.#connection;
    const { log } = this.#context;
    this.#activeClient = client;
    client.on('message', (frame) => {
      const { chatid, from } = frame.body ?? {};
      const conversation = chatid ?? from?.userid ?? '';
      void this.#conversations.run(conversation, () => this.#receive(frame));
    });
    client.on('event.enter_chat', (frame) => {
      handleEnterChat({ frame, client, log, botId: this.#botId, host: this.#welcomes });
    });
    this.#context.report('connecting');
    this.#connection.open();
  }

  /** WeCom delivers a message only once, so a failure is repaired here. */
  async #receive(frame: WsFrame): Promise<void> {
    const { signal, log } = this.#context;
    try {
      const envelope = await this.#inbound.toEnvelope(frame);
      if (!envelope) return;
      for (const delayMs of acceptDelaysMs) {
        try {
          await this.#context.receive(envelope);
          return;
        } catch (error) {
          log.warn('Failed to accept a message', { error: errorMessage(error) });
          await delay(delayMs, signal);
        }
      }
      await this.#context.receive(envelope);
    } catch (error) {
      if (!signal.aborted) log.error('A message was lost', { error: errorMessage(error) });
    }
  }

  async #resolveUserName(userId: string): Promise<string | undefined> {
    try {
      return await withDeadline(nameLimitMs, () =>
        this.#names.resolveUserName(userId, this.#nameCache, this.#nameState),
      );
    } catch {
      return undefined;
    }
  }
}
