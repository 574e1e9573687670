import path from 'node:path';
import { onTestFinished } from 'vitest';
import { createTestChat, type TestChat } from '#main/lib/chat-sessions/test/test-chat.ts';
import { DefaultRuntimeInteractionCoordinator } from '#main/lib/permissions/interactions/interaction-coordinator.ts';
import { PendingApprovals } from '#main/lib/permissions/interactions/pending-approvals.ts';
import { ToolConfirmationRegistry } from '#main/lib/permissions/interactions/tool-confirmation-registry.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type { ChannelStatus } from '#shared/im-channels/channels.ts';
import { silentLogger } from '#shared/logger.ts';
import { createChannelConfigFacet } from '../../framework/configuration/config-facet.ts';
import { createImTurnCallerContext } from '../../framework/sessions/caller-context.ts';
import type {
  ChannelMessageCapabilities,
  ChannelPluginDefinition,
} from '../../framework/plugins/channel-plugin.ts';
import { defineChannelPlugin } from '../../framework/plugins/define-channel-plugin.ts';
import type { InboundMessage } from '../../framework/plugins/inbound-message.ts';
import { deriveMessageCapabilities } from '../../framework/platform-adapter/message-capabilities.ts';
import { createReplies, type Replies } from '../create-replies.ts';
import { assertDeliverableFile } from '../../framework/media/deliverable-files.ts';
import { failedOutcome, sentOutcome } from '../../framework/platform-adapter/delivery-outcome.ts';
import { registerPermissionCardDelivery } from '../../framework/platform-adapter/permission-card-deliveries.ts';
import type {
  DeliveryOutcome,
  FinalMessageRequest,
  LiveMessageRequest,
} from '../../framework/plugins/reply-records.ts';

/** A chat platform that keeps what it is asked to send. */
export class RecordingPlatform {
  readonly finals: FinalMessageRequest[] = [];
  readonly updates: LiveMessageRequest[] = [];
  readonly cardResults: string[] = [];
  readonly plugin: ChannelPluginDefinition;
  /** The outcomes of the next messages. Later ones arrive. */
  readonly failures: DeliveryOutcome[] = [];
  /** How long a question stands before a quick "yes" can be meant for it. */
  readingTimeMs = 0;
  /** Delays the next message until it resolves. */
  held: Promise<void> | undefined;

  constructor(capabilities: Partial<ChannelMessageCapabilities> = {}) {
    const flags = { streaming: true, progressUpdates: true, media: true };
    this.plugin = defineChannelPlugin({
      id: 'slack',
      capabilities: { chatTypes: ['direct', 'group'] },
      config: createChannelConfigFacet({ isConfigured: () => true }),
      lifecycle: { start: async () => ({ stop() {} }) },
      message: {
        capabilities: { ...deriveMessageCapabilities(flags, false, false), ...capabilities },
        adapter: {
          sendFinal: (request) => this.#receive(request),
          updateLive: async (request) => {
            this.updates.push(request);
            return sentOutcome([]);
          },
          updatePermissionCard: async (_card, result) => void this.cardResults.push(result),
        },
      },
      security: { supportedAccessPolicies: ['open'], belongsToOnePerson: false },
    });
  }

  get texts(): string[] {
    return this.finals.map(({ presentation }) => {
      if (presentation.kind === 'markdown') return presentation.markdown;
      return presentation.kind === 'text' ? presentation.text : presentation.kind;
    });
  }

  async #receive(request: FinalMessageRequest): Promise<DeliveryOutcome> {
    const { held } = this;
    this.held = undefined;
    if (held) await held;
    const failure = this.failures.shift();
    this.finals.push(request);
    if (failure) return failure;
    const { presentation, target } = request;
    const { channelId } = target;
    if (presentation.kind === 'permission') {
      const { requestId } = presentation;
      const card = { outTrackId: `card:${requestId}`, activityId: `message:${requestId}` };
      registerPermissionCardDelivery(channelId, requestId, card);
    }
    return sentOutcome([{ channelId, platformMessageId: '1', timestamp: 1 }]);
  }
}

export const refusal = (): DeliveryOutcome => failedOutcome('platform_send_failed', 'No network');

export interface ReplyChat {
  chat: TestChat;
  platform: RecordingPlatform;
  replies: Replies;
  /** Stops the replies, as when the application quits. */
  stop: Dispose;
  interactions: DefaultRuntimeInteractionCoordinator;
  approvals: PendingApprovals;
  /** The notices in the desktop window. */
  notices: string[];
  state: Map<string, unknown>;
  /** Starts a turn for a message from the platform. */
  ask: (
    text: string,
    more?: Partial<InboundMessage>,
  ) => ReturnType<TestChat['submitter']['submit']>;
  /** Changes the state of the channel's connection. */
  report: (status: ChannelStatus) => void;
}

export function createMessage(text: string, more: Partial<InboundMessage> = {}): InboundMessage {
  return {
    channelId: 'slack',
    conversationId: 'C1',
    conversationType: 'group',
    sender: { id: 'ann', name: 'Ann' },
    form: 'mention',
    content: { text },
    messageId: text,
    timestamp: Date.now(),
    ...more,
  };
}

/** Opens a conversation with the agent whose turns come from a chat platform. */
export async function openReplyChat(
  platform = new RecordingPlatform(),
  restarted?: Pick<ReplyChat, 'chat' | 'state'>,
): Promise<ReplyChat> {
  const { chat = await createTestChat(), state = new Map<string, unknown>() } = restarted ?? {};
  const interactions = new DefaultRuntimeInteractionCoordinator({
    windows: { broadcastToAllWindows: () => {} },
    isRecommendedAutoSelectEnabled: () => true,
    log: silentLogger,
  });
  const confirmations = new ToolConfirmationRegistry();
  const approvals = new PendingApprovals({ interactions, confirmations, log: silentLogger });
  const changes = new Emitter<string>();
  let status: ChannelStatus = 'connected';
  const notices: string[] = [];
  const { adapter } = platform.plugin.message;
  const replies = createReplies(
    {
      channels: {
        getPlugin: (id) => (id === 'slack' ? platform.plugin : null),
        getConfig: () => ({}),
        getStatus: () => status,
        sendFinal: (request) => adapter.sendFinal(request),
        runWithChannelContext: (_id, work) => work(),
      },
      stateOf: () => ({
        get: (key) => state.get(key),
        set: (key, value) => void state.set(key, structuredClone(value)),
        delete: (key) => void state.delete(key),
      }),
      appendImDeliveryNotice: ({ text }) => void notices.push(text),
    },
    {
      getChatSessions: () => chat,
      turnEvents: chat.turnEvents,
      interactions,
      approvals,
      assessBudget: async () => 'It gets on well.',
      onChannelChanged: changes.on,
      uploads: {
        copyToUploads: async (_chatId, { name }) => path.join(chat.directory, 'uploads', name),
      },
      assertDeliverableFile: (file, conversation) => {
        const { directory } = chat;
        return assertDeliverableFile(file, conversation, { channels: directory, tasks: directory });
      },
      retryDelaysMs: [0, 0],
      readingTimeMs: platform.readingTimeMs,
    },
  );
  const stop = chat.asUser(() => replies.start());
  onTestFinished(stop);
  return {
    chat,
    platform,
    replies,
    stop,
    interactions,
    approvals,
    notices,
    state,
    ask: (text, more) =>
      chat.asUser(() =>
        chat.submitter.submit({
          chatId: 'chat',
          subChatId: 'sub-chat',
          source: 'im',
          prompt: text,
          callerContext: createImTurnCallerContext(createMessage(text, more)),
        }),
      ),
    report(next) {
      status = next;
      changes.emit('slack');
    },
  };
}
