import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { silentLogger } from '#shared/logger.ts';
import type {
  CardPress,
  ChannelConfig,
  ChannelPluginDefinition,
  ChannelRuntimeContext,
} from '../framework/plugins/channel-plugin.ts';
import type { ChannelInboundEnvelope } from '../framework/plugins/inbound-message.ts';
import type { FinalMessageRequest, Presentation } from '../framework/plugins/reply-records.ts';

export interface StartedChannel {
  /** The messages that were accepted, without repetitions. */
  received: ChannelInboundEnvelope[];
  presses: CardPress[];
  /** What the channel reported, such as "connected" or "failed: invalid_auth". */
  statuses: string[];
  savedConfigs: ChannelConfig[];
  context: ChannelRuntimeContext;
  stop(reason?: string): Promise<void>;
}

/** Starts a plugin as the framework does, with a framework that only records. `accept` can refuse a message. */
export async function startChannel(
  plugin: ChannelPluginDefinition,
  config: ChannelConfig,
  accept: (envelope: ChannelInboundEnvelope) => Promise<void> | void = () => {},
): Promise<StartedChannel> {
  const mediaDirectory = await mkdtemp(path.join(tmpdir(), 'channel-media-'));
  const stopped = new AbortController();
  const state = new Map<string, unknown>();
  const seen = new Set<string>();
  const recorded = { received: [], presses: [], statuses: [], savedConfigs: [] } as Pick<
    StartedChannel,
    'received' | 'presses' | 'statuses' | 'savedConfigs'
  >;
  const context: ChannelRuntimeContext = {
    channelId: plugin.id,
    config,
    signal: stopped.signal,
    log: silentLogger,
    report: (status, error) => recorded.statuses.push(error ? `${status}: ${error}` : status),
    async receive(envelope) {
      if (seen.has(envelope.messageId)) return;
      await accept(envelope);
      seen.add(envelope.messageId);
      recorded.received.push(envelope);
    },
    handleCardPress: (press) => recorded.presses.push(press) > 0,
    run: (work) => {
      stopped.signal.throwIfAborted();
      return work();
    },
    async whenActive(work) {
      stopped.signal.throwIfAborted();
      return work();
    },
    saveConfig: async (saved) => void recorded.savedConfigs.push(saved),
    state: {
      get: (key) => state.get(key),
      set: (key, value) => void state.set(key, value),
      delete: (key) => void state.delete(key),
    },
    mediaDirectory,
    fetch,
  };
  const running = await plugin.lifecycle.start(context);
  return {
    ...recorded,
    context,
    async stop(reason = 'test') {
      stopped.abort();
      await running.stop(reason);
      await rm(mediaDirectory, { recursive: true, force: true });
    },
  };
}

/** Returns a request that answers a received message. */
export function answerTo(
  { replyTarget, messageId }: ChannelInboundEnvelope,
  presentation: string | Presentation,
): FinalMessageRequest {
  return {
    target: replyTarget,
    presentation:
      typeof presentation === 'string'
        ? { kind: 'markdown', markdown: presentation, plainTextFallback: presentation }
        : presentation,
    logicalMessageId: `answer:${messageId}`,
    idempotencyKey: `answer:${messageId}`,
    deliveryHints: { turnComplete: true },
  };
}
