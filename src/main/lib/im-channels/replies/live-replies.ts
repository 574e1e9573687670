import type { CategoryLogger } from '#shared/logger.ts';
import { detachLocalFiles } from '../framework/platform-adapter/local-references.ts';
import type { ChannelPluginDefinition } from '../framework/plugins/channel-plugin.ts';
import { takeImages } from './answer-media.ts';
import type { ReplyChannels } from './channel-access.ts';
import { toAnswer, toRequest } from '../framework/platform-adapter/message-requests.ts';
import type { ReplyDelivery } from './reply-delivery.ts';
import type {
  DeliveryHints,
  LiveMessageRequest,
  Presentation,
} from '../framework/plugins/reply-records.ts';
import type { ReplyMode, ReplyWatch } from './reply-watch.ts';

type Messaging = ChannelPluginDefinition['message'];

interface Deps {
  channels: Pick<ReplyChannels, 'getPlugin'>;
  delivery: ReplyDelivery;
  log: CategoryLogger;
}

/** A live update goes out at most once in this time. */
export const STREAM_THROTTLE_MS = 1000;
/** Where each tool is a message of its own, most are left out. */
const progressIntervalMs = 20_000;

/** Shows an answer while the agent works on it, in the way that the platform offers. */
export class LiveReplies {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns whether the growing answer is shown. The platform's plugin can have changed since the watch began. */
  resolveStreamingCapability(watch: ReplyWatch, plugin: ChannelPluginDefinition): boolean {
    const streaming = canStream(watch.replyMode, plugin);
    if (streaming !== watch.streaming) {
      const fields = { channelId: watch.channelId, before: watch.streaming, streaming };
      this.#deps.log.info('Streaming capability changed since watch', fields);
      watch.streaming = streaming;
    }
    return streaming;
  }

  /** Sends the growing answer now, or as soon as the last update is old enough. */
  scheduleStreamingUpdate(watch: ReplyWatch): void {
    const plugin = this.#deps.channels.getPlugin(watch.channelId);
    if (!plugin || watch.completing || !this.resolveStreamingCapability(watch, plugin)) return;
    const { minUpdateIntervalMs = 0 } = plugin.message.capabilities.limits;
    watch.cancelStreamTimer();
    watch.lastStreamSendTime ||= Date.now();
    const send = (): void => {
      watch.lastStreamSendTime = Date.now();
      watch.streamTimer = undefined;
      watch.liveText.request();
    };
    const interval = Math.max(STREAM_THROTTLE_MS, minUpdateIntervalMs);
    const remaining = watch.lastStreamSendTime + interval - Date.now();
    if (remaining <= 0) send();
    else watch.streamTimer = setTimeout(send, remaining);
  }

  /** Shows that the agent's tools have changed. */
  showTools(watch: ReplyWatch): void {
    const message = this.#findMessaging(watch);
    if (!message || watch.replyMode === 'final-only') return;
    const { live, toolProgress } = message.capabilities;
    if (toolProgress === 'none') return;
    if (live.card) {
      // What the agent wrote before the call belongs above the card.
      if (watch.streamTimer) watch.liveText.request();
      watch.cancelStreamTimer();
      watch.toolCard.request();
    } else if (toolProgress === 'live-text') this.scheduleStreamingUpdate(watch);
    else this.#appendProgress(watch, message);
  }

  /** Ends the growing message, so that the answer goes on below what somebody has written since. */
  continueBelow(watch: ReplyWatch): void {
    const message = this.#findMessaging(watch);
    // Platforms with cards end them by themselves.
    if (!message || message.capabilities.live.card || !watch.hasGrown || watch.completing) return;
    const text = takeImages(watch, watch.textAcc.trim(), message);
    const shown = text || detachLocalFiles(watch.describe(true)).text.trim();
    if (shown === '') return;
    const id = watch.answerId;
    watch.cancelStreamTimer();
    watch.textAcc = '';
    watch.hasGrown = false;
    watch.grownCount += 1;
    this.#sendPart(watch, id, [toAnswer(shown), {}], text);
  }

  async sendText(watch: ReplyWatch): Promise<void> {
    await watch.previous;
    // The parts that go before this message come first.
    await watch.toolProgressQueue;
    const message = this.#findMessaging(watch);
    if (!message || watch.completing) return;
    const { live, toolProgress } = message.capabilities;
    const markdown = watch.describe(toolProgress === 'live-text' && !live.card);
    const text = message.embedsLocalImages ? markdown : detachLocalFiles(markdown).text;
    if (text === '') return;
    watch.hasGrown = true;
    await this.#update(watch, watch.answerId, toAnswer(text));
  }

  async sendToolCard(watch: ReplyWatch): Promise<void> {
    await watch.previous;
    await watch.liveText.idle;
    if (watch.disposed) return;
    await this.#update(watch, `${watch.lane}:tools`, {
      kind: 'tool-progress',
      status: watch.completing ? 'completed' : 'running',
      steps: watch.steps.map((step) => ({ ...step })),
    });
  }

  /** Sends what the agent wrote before it used a tool as a message, or else now and then names the tool. */
  #appendProgress(watch: ReplyWatch, message: Messaging): void {
    const step = watch.steps.at(-1);
    if (step?.state !== 'running') return;
    const text = takeImages(watch, watch.textAcc.trim(), message);
    const isDue = Date.now() - watch.lastProgressTime >= progressIntervalMs;
    if (text === '' && !isDue) return;
    watch.lastProgressTime = Date.now();
    watch.textAcc = '';
    const narration: [Presentation, DeliveryHints] =
      text === ''
        ? [
            { kind: 'tool-progress', status: 'running', steps: [{ ...step }] },
            { purpose: 'system' },
          ]
        : [toAnswer(text), { purpose: 'progress-narration' }];
    watch.messageCount += 1;
    this.#sendPart(watch, `${watch.lane}:${watch.messageCount}`, narration, text);
  }

  /** Sends a message that goes before the answer. `text` is the part of the answer that it brings. */
  #sendPart(
    watch: ReplyWatch,
    id: string,
    part: [Presentation, DeliveryHints],
    text: string,
  ): void {
    watch.toolProgressQueue = watch.toolProgressQueue.then(async () => {
      await watch.previous;
      if (watch.disposed) return;
      const { status } = await this.#deps.delivery.sendReliably(
        toRequest(watch, id, ...part),
        () => !watch.disposed,
      );
      if (text === '') return;
      // What did not arrive goes out with the answer.
      if (status === 'failed') watch.textAcc = [text, watch.textAcc].filter(Boolean).join('\n\n');
      else watch.hasNarrated = true;
    });
  }

  #findMessaging({ channelId }: ReplyWatch): Messaging | undefined {
    return this.#deps.channels.getPlugin(channelId)?.message;
  }

  #update(watch: ReplyWatch, lane: string, presentation: Presentation): Promise<void> {
    watch.sequence += 1;
    const { sequence } = watch;
    const request: LiveMessageRequest = { ...toRequest(watch, lane, presentation), lane, sequence };
    return this.#deps.delivery.updateLive(request);
  }
}

export function canStream(
  replyMode: ReplyMode,
  { message }: Pick<ChannelPluginDefinition, 'message'>,
): boolean {
  const { text, card } = message.capabilities.live;
  return replyMode !== 'final-only' && (text || card);
}
