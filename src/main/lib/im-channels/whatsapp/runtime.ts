import type { Agent } from 'node:http';
import type { Dispose } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import { t } from '#main/lib/desktop/language.ts';
import { createAutoReplyContext } from '../framework/platform-adapter/auto-reply-context.ts';
import type {
  ChannelConfig,
  ChannelRuntimeContext,
  RunningChannel,
} from '../framework/plugins/channel-plugin.ts';
import type { AutoReplyContext } from '../framework/platform-adapter/auto-reply.ts';
import type { assertDeliverableFile } from '../framework/media/deliverable-files.ts';
import { failedOutcome, sentOutcome } from '../framework/platform-adapter/delivery-outcome.ts';
import type { DeliveryOutcome, FinalMessageRequest } from '../framework/plugins/reply-records.ts';
import type { WhatsAppAuth } from './auth/auth-state.ts';
import { persistLidMapping } from './auth/lid-mapping.ts';
import { ReachoutTimelocks } from './auth/reachout-timelock.ts';
import type { Disconnection } from './connection/connection-events.ts';
import { WhatsAppSession } from './connection/session.ts';
import { readReplyContext } from './inbound/channel-data.ts';
import { GroupMetadataCache } from './inbound/group-metadata-cache.ts';
import { WhatsAppInboundMessages } from './inbound/inbound-messages.ts';
import type { SocketEvents, WhatsAppLibrary, WhatsAppMessage } from './library/whatsapp-library.ts';
import { MessageIntake } from './inbound/message-intake.ts';
import { handleLoggedOut } from './logged-out.ts';
import { Error463Repair } from './outbound/error-463-repair.ts';
import { OutboundMessages } from './outbound/outbound-messages.ts';
import { PendingDeliveries } from './outbound/pending-deliveries.ts';
import { WhatsAppReplies } from './outbound/replies.ts';
import { WhatsAppRetryMessageStore } from './outbound/retry-message-store.ts';
import { TypingIndicator } from './typing-indicator.ts';

export interface RuntimeDeps {
  library: WhatsAppLibrary;
  auth: WhatsAppAuth;
  resolveProxyAgent: () => Promise<Agent | undefined>;
  /** Calls back when the user's proxy has changed. */
  onProxyChanged: (reconnect: () => void) => Dispose;
  /** Returns the channel's stored settings. */
  readConfig: () => ChannelConfig | undefined;
  /** Returns, once, the messages that arrived while the account was being linked. */
  takeEarlyMessages: () => WhatsAppMessage[];
  assertDeliverableFile: typeof assertDeliverableFile;
  /** How long a sent message waits for a refusal. */
  settleMs?: number;
}

const defaultChunkLimit = 4000;
const messageStatus = { error: 0, serverAck: 2 } as const;
const refusedSession = '463';
/** Message ids are unique, so the sessions of all starts share the table. */
const deliveries = new PendingDeliveries();
/** The messages that the last stop has interrupted, by the account's directory. */
const interrupted = new Map<string, WhatsAppMessage[]>();

/** Connects one linked WhatsApp account: receives its messages and answers them. */
export class WhatsAppRuntime implements RunningChannel {
  readonly #context: ChannelRuntimeContext;
  readonly #deps: RuntimeDeps;
  readonly #authDir: string;
  readonly #session: WhatsAppSession;
  readonly #groups: GroupMetadataCache;
  readonly #intake: MessageIntake;
  readonly #replies: WhatsAppReplies;
  readonly #repair: Error463Repair;
  readonly #typing: TypingIndicator;
  readonly #retryStore: WhatsAppRetryMessageStore;
  #stopFollowingProxy: Dispose = () => {};

  constructor(context: ChannelRuntimeContext, deps: RuntimeDeps) {
    const { config, log, signal, mediaDirectory } = context;
    const { library, auth } = deps;
    const timelocks = new ReachoutTimelocks(auth.files);
    const getSocket = () => this.#session.connectedSocket;
    this.#context = context;
    this.#deps = deps;
    this.#authDir = auth.files.getAuthDir(config.accountId);
    this.#groups = new GroupMetadataCache({ log });
    this.#session = this.#createSession(timelocks);
    const { getSelfJids } = this.#session;
    this.#retryStore = new WhatsAppRetryMessageStore(getSelfJids);
    this.#typing = new TypingIndicator({ getSocket, log });
    const inbound = new WhatsAppInboundMessages({
      library,
      files: auth.files,
      authDir: this.#authDir,
      groups: this.#groups,
      mediaDirectory,
      getSelfJids,
      log,
    });
    this.#intake = new MessageIntake(context, inbound);
    const messages = new OutboundMessages({
      getSocket,
      authDir: this.#authDir,
      deliveries,
      timelocks,
      trackOutboundMessage: (message) => this.#retryStore.remember([message]),
      signal,
      settleMs: deps.settleMs,
      log,
    });
    this.#repair = new Error463Repair({
      deliveries,
      recreateSocketForRepair: (remoteJid) => this.#session.recreateSocketForRepair(remoteJid),
      redeliverAfterSessionRepair: (messageId) => messages.redeliverAfterSessionRepair(messageId),
      log,
    });
    const { textChunkLimit } = config;
    this.#replies = new WhatsAppReplies({
      messages,
      chunkLimit: typeof textChunkLimit === 'number' ? textChunkLimit : defaultChunkLimit,
      getSelfJids,
      assertDeliverableFile: deps.assertDeliverableFile,
      log,
    });
  }

  async start(): Promise<void> {
    const { auth, onProxyChanged } = this.#deps;
    await auth.restoreCredsFromBackup(this.#authDir);
    if ((await auth.readAuthState(this.#authDir)) !== 'linked') {
      this.#context.report('failed', t('channels.whatsapp.notLinked'), { needsUser: true });
      return;
    }
    this.#context.report('connecting');
    this.#stopFollowingProxy = onProxyChanged(() => void this.#session.reconnect());
    await this.#session.open();
  }

  async stop(): Promise<void> {
    const earlier = interrupted.get(this.#authDir) ?? [];
    interrupted.set(this.#authDir, [...earlier, ...this.#intake.listPending()]);
    this.#stopFollowingProxy();
    this.#repair.dispose();
    this.#typing.dispose();
    this.#retryStore.clear();
    this.#groups.clear();
    await this.#session.stop();
  }

  async send(request: FinalMessageRequest): Promise<DeliveryOutcome> {
    const { presentation } = request;
    if (presentation.kind === 'auto-reply' && presentation.status === 'processing') {
      return this.#sendAutoReply(request, createAutoReplyContext(request, presentation));
    }
    if (!this.#session.isActive) {
      this.#context.log.warn('WhatsApp session not connected');
      return failedOutcome('whatsapp_session_not_connected', 'WhatsApp session not connected');
    }
    return this.#replies.sendWhatsAppFinalMessage(request);
  }

  stopTyping(conversationId: string): void {
    this.#typing.stop(conversationId);
  }

  /** Shows that the agent works by the typing indicator instead of a message. */
  #sendAutoReply(
    { target, logicalMessageId }: FinalMessageRequest,
    { inboundMessage }: AutoReplyContext,
  ): DeliveryOutcome {
    const { channelId, conversationId } = target;
    const context = readReplyContext(inboundMessage.replyContext);
    this.#typing.start(conversationId, context?.outboundTarget ?? conversationId);
    const platformMessageId = `auto-reply:${logicalMessageId}`;
    const receipt = { channelId, platformMessageId, platformConversationId: conversationId };
    return sentOutcome([{ ...receipt, timestamp: Date.now() }]);
  }

  #createSession(timelocks: ReachoutTimelocks): WhatsAppSession {
    const context = this.#context;
    const { library, auth, resolveProxyAgent } = this.#deps;
    return new WhatsAppSession({
      library,
      auth,
      timelocks,
      authDir: this.#authDir,
      // A message that cannot be decrypted while the sign-in recovers would be lost.
      run: (work) => context.whenActive(work),
      resolveProxyAgent,
      connectOptions: {
        getMessage: async (key) => this.#retryStore.find(key),
        cachedGroupMetadata: (jid) => this.#groups.get(jid),
      },
      listeners: {
        'messages.upsert': ({ messages }, socket) => this.#intake.receive(messages, socket),
        'messages.update': (updates) => this.#followDeliveries(updates),
        'lid-mapping.update': ({ lid, pn }) =>
          void persistLidMapping(auth.files, this.#authDir, lid, pn),
        'groups.update': (groups) => {
          for (const { id } of groups) if (id) this.#groups.invalidate(id);
        },
        'group-participants.update': ({ id }) => this.#groups.invalidate(id),
      },
      onConnecting: (reason) => context.report('connecting', reason),
      onConnected: (socket) => {
        this.#groups.setFetchFunction((jid) => socket.groupMetadata(jid));
        context.report('connected');
        const missed = interrupted.get(this.#authDir) ?? [];
        interrupted.delete(this.#authDir);
        this.#intake.receive([...missed, ...this.#deps.takeEarlyMessages()], socket);
      },
      onDisconnected: (disconnection, reason) => this.#handleEnd(disconnection, reason),
      log: context.log,
    });
  }

  #handleEnd(disconnection: Disconnection, reason: string): void {
    const context = this.#context;
    if (disconnection === 'logged-out') {
      handleLoggedOut(context, this, { ...this.#deps, authDir: this.#authDir }).catch(
        (error: unknown) => context.report('failed', errorMessage(error), { needsUser: true }),
      );
    } else if (disconnection === 'replaced' || disconnection === 'forbidden') {
      context.report('failed', t(`channels.whatsapp.${disconnection}`), { needsUser: true });
    } else context.report('failed', reason);
  }

  #followDeliveries(updates: SocketEvents['messages.update']): void {
    for (const { key, update } of updates) {
      const { status, messageStubParameters: codes } = update;
      if (!key.id || !key.fromMe || typeof status !== 'number') continue;
      if (status >= messageStatus.serverAck) deliveries.confirm(key.id);
      if (status !== messageStatus.error) continue;
      const code = Array.isArray(codes) ? String(codes[0]) : 'unknown';
      if (code === refusedSession) this.#repair.handleError463(key.id, key.remoteJid, 'ack');
      else
        deliveries.failDeliveryRepair(key.id, new Error(`WhatsApp refused the message (${code})`));
    }
  }
}
