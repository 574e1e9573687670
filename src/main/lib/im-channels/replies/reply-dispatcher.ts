import { randomUUID } from 'node:crypto';
import { t } from '#main/lib/desktop/language.ts';
import { waitAtMost } from '#shared/async/deadline.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { conversationLogger } from '#shared/bound-logger.ts';
import type { TurnError } from '#shared/chat-session/agent-turn-events.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { Artifact } from '#shared/messages/assistant-parts.ts';
import type { ChannelPluginDefinition } from '../framework/plugins/channel-plugin.ts';
import type { AnswerDelivery } from './answer-delivery.ts';
import type { ReplyChannels } from './channel-access.ts';
import { canStream, type LiveReplies } from './live-replies.ts';
import { createTextFinalMessageRequest } from '../framework/platform-adapter/message-requests.ts';
import type { OpenReplies } from './open-replies.ts';
import { keyOf } from './questions/asked-conversation.ts';
import type { ImPermissionBridge } from './questions/im-permission-bridge.ts';
import type { ReplyDelivery } from './reply-delivery.ts';
import {
  removeMediaItem,
  toMediaItem,
  upsertMediaItem,
} from '../framework/platform-adapter/reply-media.ts';
import { resolveChannelReplyMode } from './reply-mode.ts';
import type { ReplyTarget } from '../framework/plugins/reply-records.ts';
import { ReplyWatch, type WatchInput } from './reply-watch.ts';

interface Deps {
  channels: ReplyChannels;
  delivery: ReplyDelivery;
  live: LiveReplies;
  answers: AnswerDelivery;
  openReplies: OpenReplies;
  bridge: Pick<
    ImPermissionBridge,
    'clearInterceptors' | 'invalidateForIdentitySwitch' | 'noteAnswer'
  >;
  log: CategoryLogger;
}

/** How a turn ended. */
export type ReplyEnd = { text: string } | { error: TurnError } | 'stopped';

type NoticeTarget = Omit<ReplyTarget, 'conversationType' | 'opaqueRoute'> &
  Partial<Pick<ReplyTarget, 'conversationType'>> & { replyContext?: ReplyTarget['opaqueRoute'] };

/** The answer does not wait longer for updates that a platform does not acknowledge. */
const maxPendingUpdateMs = 15_000;

/** Brings the agent's answers to the conversations that they belong to, each exactly once. */
export class ReplyDispatcher {
  readonly #deps: Deps;
  /** The current answer of each conversation with the agent. */
  readonly #watches = new Map<string, ReplyWatch>();
  /** The answers that are not out yet, also those that a later one has replaced. */
  readonly #unsettled = new Set<ReplyWatch>();
  /** A connection that comes while a report still fails gets one of its own. */
  readonly #reports = new KeyedMutex();
  #replacingWatchCount = 0;
  #staleCompleteCount = 0;
  #disposedWatchCount = 0;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  getWatch(subChatId: string): ReplyWatch | undefined {
    return this.#watches.get(subChatId);
  }

  /** Sends the conversation's next answer to the target. */
  watch(input: WatchInput): ReplyWatch {
    const { channels, live } = this.#deps;
    const { subChatId, channelId } = input;
    const replyMode = resolveChannelReplyMode(channelId, channels.getConfig(channelId));
    const watch = new ReplyWatch(input, replyMode, {
      liveText: (entry) => live.sendText(entry),
      toolCard: (entry) => live.sendToolCard(entry),
    });
    const plugin = channels.getPlugin(channelId);
    watch.streaming = plugin !== null && canStream(replyMode, plugin);
    const replaced = this.#watches.get(subChatId);
    if (replaced) {
      this.#replacingWatchCount += 1;
      if (!replaced.completing) replaced.dispose();
      watch.previous = replaced.settled;
    }
    watch.previous = watch.previous.then(() => this.#beginStream(watch, plugin));
    this.#watches.set(subChatId, watch);
    this.#unsettled.add(watch);
    void watch.settled.then(() => this.#unsettled.delete(watch));
    return watch;
  }

  /** Stops following a conversation that is being removed. Nothing more is sent. */
  unwatch(subChatId: string): void {
    this.#watches.get(subChatId)?.dispose();
    this.#watches.delete(subChatId);
  }

  /** Adds a file that the agent presents, or takes back one that the agent has removed again. */
  upsertPendingMedia(watch: ReplyWatch, artifact: Artifact): void {
    const item = toMediaItem(artifact);
    if (item) {
      const change = artifact.metadata?.isRemoved ? removeMediaItem : upsertMediaItem;
      watch.pendingMedia = change(watch.pendingMedia, item);
      return;
    }
    const { artifactId, mediaType } = artifact;
    conversationLogger(this.#deps.log, watch.subChatId).warn(
      'Ignored agent media without an addressable source',
      { artifactId, mediaType },
    );
  }

  /** Sends the answer, or the reason why there is none, and ends the watch. Never throws. */
  async sendTerminalMessageInContext(subChatId: string, end: ReplyEnd): Promise<void> {
    const watch = this.#watches.get(subChatId);
    if (!watch || watch.completing) return;
    const { channels, bridge, openReplies, log } = this.#deps;
    watch.completing = true;
    watch.cancelStreamTimer();
    bridge.clearInterceptors(subChatId);
    const plugin = channels.getPlugin(watch.channelId);
    if (!plugin) return this.#remove(watch, 'terminal-missing-plugin');
    // The card of the tools shows that the work is over.
    if (watch.toolCard.hasRun) watch.toolCard.request();
    try {
      await watch.previous;
      await watch.toolProgressQueue;
      const updates = [watch.toolCard.idle, watch.liveText.idle];
      await waitAtMost(maxPendingUpdateMs, Promise.all(updates));
      await this.#cleanUpTyping(watch, plugin);
      if (watch.disposed) return;
      // A conversation that could not be reached is told when the channel connects again.
      if (await this.#sendEnd(watch, plugin, end)) openReplies.remove(watch);
      bridge.noteAnswer(watch);
    } catch (error) {
      const data = { error: errorMessage(error) };
      conversationLogger(log, subChatId).error('Error sending terminal message', data);
    } finally {
      this.#remove(watch, 'terminal');
    }
  }

  /** Sends a message that belongs to no answer. Never throws. One with the id of an earlier notice is the same. */
  async sendStandaloneNotice(
    target: NoticeTarget,
    notice: string,
    id: string = randomUUID(),
  ): Promise<boolean> {
    const { channels, delivery, log } = this.#deps;
    const { channelId } = target;
    if (!channels.getPlugin(channelId)) {
      log.warn('Cannot send standalone notice, plugin not registered', { channelId });
      return false;
    }
    const isAnswering = Array.from(this.#unsettled).some(
      (watch) => keyOf(watch.target) === keyOf(target),
    );
    const { status, error } = await delivery.sendReliably(
      createTextFinalMessageRequest({
        ...target,
        text: notice,
        logicalMessageId: id,
        idempotencyKey: id,
        deliveryHints: { purpose: 'system', turnComplete: !isAnswering },
      }),
      () => true,
    );
    if (status !== 'failed') return true;
    log.error('Standalone notice delivery failed', { channelId, error: error?.message });
    return false;
  }

  async onQueuedMessageDiscarded(target: NoticeTarget): Promise<void> {
    await this.sendStandaloneNotice(target, t('channels.reply.discarded'));
  }

  /** Tells the conversations whose answers were cut off when the application ended, or could not be delivered. */
  reportInterruptedReplies(channelId: string): Promise<void> {
    return this.#reports.run(channelId, async () => {
      const { openReplies } = this.#deps;
      const unsettled = new Set(Array.from(this.#unsettled, ({ lane }) => lane));
      for (const reply of openReplies.list(channelId)) {
        if (unsettled.has(reply.lane)) continue;
        const { opaqueRoute: replyContext, ...target } = reply.target;
        const notice = t('channels.reply.interrupted');
        const id = `${reply.lane}:interrupted`;
        const isSent = await this.sendStandaloneNotice({ ...target, replyContext }, notice, id);
        if (isSent) openReplies.remove(reply);
      }
    });
  }

  getDiagnostics() {
    const watches = Array.from(this.#watches.values());
    const byChannel: Record<string, number> = {};
    for (const { channelId } of watches) byChannel[channelId] = (byChannel[channelId] ?? 0) + 1;
    return {
      activeWatchCount: watches.length,
      streamTimerCount: watches.filter(({ streamTimer }) => streamTimer).length,
      streamSendingCount: watches.filter(({ liveText }) => liveText.isRunning).length,
      textAccTotalLength: watches.reduce((total, { textAcc }) => total + textAcc.length, 0),
      oldestWatchAgeMs: Math.max(0, ...watches.map(({ startedAt }) => Date.now() - startedAt)),
      byChannel,
      replacingWatchCount: this.#replacingWatchCount,
      staleCompleteCount: this.#staleCompleteCount,
      disposedWatchCount: this.#disposedWatchCount,
    };
  }

  /** Forgets every answer. Those that were not sent yet are reported when the identity returns. */
  invalidateForIdentitySwitch(): void {
    this.#deps.bridge.invalidateForIdentitySwitch();
    for (const watch of this.#unsettled) watch.dispose();
    this.#disposedWatchCount += this.#watches.size;
    this.#watches.clear();
  }

  /** The platform shows the new answer below everything that belongs to the last one. */
  #beginStream({ target, subChatId }: ReplyWatch, plugin: ChannelPluginDefinition | null): void {
    try {
      plugin?.interaction?.resetConversationStreamState?.(target.conversationId, subChatId);
    } catch (error) {
      this.#deps.log.warn('Failed to reset a growing reply', { error: errorMessage(error) });
    }
  }

  /** Returns whether the conversation knows how the turn has ended. */
  async #sendEnd(
    watch: ReplyWatch,
    plugin: ChannelPluginDefinition,
    end: ReplyEnd,
  ): Promise<boolean> {
    const { answers } = this.#deps;
    try {
      if (end === 'stopped') return await answers.sendStopped(watch);
      if ('error' in end) return await answers.sendError(watch, end.error);
      const text = watch.isWhole ? watch.textAcc.trim() : end.text;
      return await answers.sendAnswer(watch, plugin, text);
    } catch (error) {
      answers.reportLostAnswer(watch, errorMessage(error));
      return false;
    }
  }

  async #cleanUpTyping(
    { target }: ReplyWatch,
    { interaction }: ChannelPluginDefinition,
  ): Promise<void> {
    try {
      await interaction?.cleanupTyping?.(target.conversationId);
    } catch (error) {
      this.#deps.log.warn('Failed to cleanup typing indicator', { error: errorMessage(error) });
    }
  }

  /** A watch that was replaced meanwhile is not removed with the one before it. */
  #remove(watch: ReplyWatch, reason: string): void {
    const { subChatId } = watch;
    watch.settle();
    if (this.#watches.get(subChatId) === watch) this.#watches.delete(subChatId);
    else this.#staleCompleteCount += 1;
    conversationLogger(this.#deps.log, subChatId).debug('Reply watch removed', { reason });
  }
}
