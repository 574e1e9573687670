import { linkedAbort } from '#shared/async/abort.ts';
import { errorMessage } from '#shared/errors.ts';
import type { ChannelRuntimeContext, RunningChannel } from '../framework/plugins/channel-plugin.ts';
import { bindFetch } from '../framework/runtime/bound-fetch.ts';
import type { assertDeliverableFile } from '../framework/media/deliverable-files.ts';
import type { DeliveryOutcome, FinalMessageRequest } from '../framework/plugins/reply-records.ts';
import { UnconfirmedSends } from './delivery-record.ts';
import type { WeixinEndpoints } from './endpoints.ts';
import { CdnMedia } from './ilink/cdn-media.ts';
import { type IlinkAccount, IlinkClient } from './ilink/ilink-client.ts';
import { WeixinInboundMessages } from './inbound-messages.ts';
import { PollLoop } from './poll-loop.ts';
import { WeixinReplies } from './replies.ts';
import { TypingIndicator } from './typing-indicator.ts';

interface Options {
  appVersion: string;
  endpoints: WeixinEndpoints;
  assertDeliverableFile: typeof assertDeliverableFile;
  trackUnconfirmedSends: () => Promise<unknown>;
}

const UNCONFIRMED_ALERT_THRESHOLD = 5;
const stopNoticeTimeoutMs = 2000;

/** Connects one WeChat account: receives its messages and answers them. */
export class WeixinRuntime implements RunningChannel {
  readonly #context: ChannelRuntimeContext;
  readonly #account: IlinkAccount;
  readonly #client: IlinkClient;
  readonly #replies: WeixinReplies;
  readonly #typing: TypingIndicator;
  /** The messages whose turns have not begun yet. */
  readonly #waiting: { userId: string; contextToken: string | undefined }[] = [];
  readonly #polling: Promise<void>;
  readonly #stopPolling: () => void;

  constructor(context: ChannelRuntimeContext, options: Options) {
    const { config, fetch, mediaDirectory, log } = context;
    const { apiBaseUrl, cdnBaseUrl } = options.endpoints;
    const { baseUrl, botToken = '' } = config as Partial<IlinkAccount>;
    const account = { baseUrl: baseUrl || apiBaseUrl, botToken };
    const client = new IlinkClient({ fetch, appVersion: options.appVersion, log });
    const cdn = new CdnMedia({ fetch: bindFetch(fetch, context.signal), log, cdnBaseUrl });
    const inbound = new WeixinInboundMessages({ cdn, mediaDirectory, log });
    const polling = new PollLoop({
      context,
      client,
      account,
      async accept(message) {
        const envelope = await inbound.toEnvelope(message);
        if (envelope) await context.receive(envelope);
      },
    });
    const { signal, abort } = linkedAbort(context.signal);
    this.#context = context;
    this.#account = account;
    this.#client = client;
    this.#replies = new WeixinReplies({
      client,
      cdn,
      account,
      assertDeliverableFile: options.assertDeliverableFile,
      sends: this.#watchUnconfirmedSends(options.trackUnconfirmedSends),
      log,
    });
    this.#typing = new TypingIndicator({ client, assertCurrent: () => context.run(() => {}), log });
    this.#polling = polling.run(signal);
    this.#stopPolling = abort;
  }

  async stop(): Promise<void> {
    const { baseUrl, botToken: token } = this.#account;
    this.#stopPolling();
    this.#typing.dispose();
    await this.#polling;
    try {
      const request = { baseUrl, token, timeoutMs: stopNoticeTimeoutMs };
      await this.#client.notifyLifecycle('stop', request);
    } catch (error) {
      this.#context.log.debug('Failed to announce the stop', { error: errorMessage(error) });
    }
  }

  /** Shows that the agent works by the typing indicator instead of a message. */
  async send(request: FinalMessageRequest): Promise<DeliveryOutcome> {
    const { target, presentation } = request;
    if (presentation.kind !== 'auto-reply') return this.#replies.send(request);
    const contextToken = target.opaqueRoute?.contextToken as string | undefined;
    this.#waiting.push({ userId: target.conversationId, contextToken });
    if (presentation.status === 'queued') return this.#replies.send(request);
    this.startTyping(target.conversationId);
    return { status: 'suppressed', receipts: [], reason: 'shown_as_typing' };
  }

  /** Shows that the agent now works on the user's next message, if one waits. */
  startTyping(userId: string): void {
    const index = this.#waiting.findIndex((message) => message.userId === userId);
    if (index < 0) return;
    const [message] = this.#waiting.splice(index, 1);
    const { contextToken } = message!;
    this.#typing.startTypingIndicator(this.#account, userId, contextToken).catch(() => {});
  }

  async stopTyping(userId: string): Promise<void> {
    // It only throws if the channel has stopped meanwhile, which ends the indicator too.
    await this.#typing.stopTypingIndicator(this.#account, userId).catch(() => {});
  }

  #watchUnconfirmedSends(track: Options['trackUnconfirmedSends']): UnconfirmedSends {
    const { log } = this.#context;
    const alert = (count: number): void => {
      log.error(
        `WeChat channel health alert: ${count} consecutive sends were not confirmed by iLink (no message_id, no error code) — possible server-side silent drop`,
      );
      track().catch((error: unknown) =>
        log.warn('Failed to track the unconfirmed sends', { error: errorMessage(error) }),
      );
    };
    return new UnconfirmedSends({ threshold: UNCONFIRMED_ALERT_THRESHOLD, alert });
  }
}
