import path from 'node:path';
import { createTestLifecycle } from '#main/lib/chat-sessions/lifecycle/test/test-lifecycle.ts';
import { createNewSubChat } from '#main/lib/chat-sessions/lifecycle/new-session.ts';
import { createTestChat, type TestChat } from '#main/lib/chat-sessions/test/test-chat.ts';
import { turnInputRepository } from '#main/lib/data/turn-inputs/turn-input-repository.ts';
import { BuiltinToolRegistry } from '#main/lib/host-tools/registry/builtin-tool-registry.ts';
import { createIdentityEncryptionProvider } from '#main/lib/mcp/connectors/connector-encryption.ts';
import type { AccessPolicy, ChannelStatus } from '#shared/im-channels/channels.ts';
import { pauseOrphanedTasks } from '#main/lib/scheduled-tasks/pause-orphaned-tasks.ts';
import { createUserScheduler } from '#main/lib/scheduled-tasks/test/test-scheduler.ts';
import { silentLogger } from '#shared/logger.ts';
import { createTestSecrets } from '#test/account.ts';
import type { DeliveryOutcome, FinalMessageRequest } from '../../plugins/reply-records.ts';
import { defineChannelPlugin } from '../../plugins/define-channel-plugin.ts';
import type {
  ChannelPluginDefinition,
  ChannelPluginInput,
  ChannelStateStore,
} from '../../plugins/channel-plugin.ts';
import type { InboundMessage } from '../../plugins/inbound-message.ts';
import { createChannelInboundEnvelope } from '../../plugins/inbound-envelope.ts';
import type { ChannelAccess } from '../../runtime/channel-manager.ts';
import { createInboundServices, type InboundServices } from '../inbound-services.ts';

type MessageOverrides = Partial<InboundMessage>;

export interface InboundFixture {
  chat: TestChat;
  services: InboundServices;
  tools: BuiltinToolRegistry;
  /** What was sent into conversations. */
  sent: FinalMessageRequest[];
  notified: string[];
  /** The names of the events that the windows got. */
  windowEvents: string[];
  settings: {
    accessPolicy: AccessPolicy;
    revision: number;
    status: 'connected' | 'connecting';
    mayRun: boolean;
  };
  /** Scheduled tasks that Ann sets from her account. */
  getScheduledTasks: ReturnType<typeof createUserScheduler>;
  /** Delivers a message of Ann's, by default "hello" in her direct conversation. */
  deliver: (overrides?: MessageOverrides & { text?: string }) => Promise<void>;
  /** Opens the services again, as a restart would. What is stored stays. */
  restart: () => void;
  /** Waits until nothing runs or waits in the conversation. */
  settled: (subChatId: string) => Promise<void>;
  sentTexts: () => string[];
}

let messageCount = 0;

export function createMessage({
  text = 'hello',
  ...overrides
}: MessageOverrides & { text?: string } = {}): InboundMessage {
  return {
    channelId: 'slack',
    conversationId: 'D1',
    conversationType: 'direct',
    sender: { id: 'U1', name: 'Ann' },
    form: 'typed',
    content: { text },
    messageId: `m${(messageCount += 1)}`,
    timestamp: 1_700_000_000_000,
    replyContext: { thread: '1' },
    ...overrides,
  };
}

export function createTestPlugin(
  overrides: Partial<ChannelPluginInput> = {},
): ChannelPluginDefinition {
  return defineChannelPlugin({
    id: 'slack',
    capabilities: { chatTypes: ['direct', 'group'] },
    config: {
      schema: { validate: (value): value is Record<string, unknown> => value !== null },
      normalize: (value) => ({ ...(value as object) }),
      isConfigured: () => true,
      isEnabled: () => true,
      redact: (config) => config,
    },
    lifecycle: { start: async () => ({ stop: () => {} }) },
    message: {
      capabilities: {
        content: { text: true, markdown: true, richText: false, media: [], semanticCards: [] },
        live: { text: false, card: false },
        reply: { quote: false, thread: false },
        limits: {},
        toolProgress: 'none',
      },
      adapter: { sendFinal: async () => ({ status: 'sent', receipts: [] }) },
    },
    security: {
      supportedAccessPolicies: ['open', 'pairing'],
      belongsToOnePerson: false,
      resolveRobotId: () => 'bot',
    },
    ...overrides,
  });
}

/** Takes the channel manager's place. What it keeps outlives a restart. */
class TestChannels implements ChannelAccess {
  readonly #state = new Map<string, unknown>();

  readonly plugin: ChannelPluginDefinition;
  readonly settings: InboundFixture['settings'];
  readonly sent: FinalMessageRequest[];

  constructor(
    plugin: ChannelPluginDefinition,
    settings: InboundFixture['settings'],
    sent: FinalMessageRequest[],
  ) {
    this.plugin = plugin;
    this.settings = settings;
    this.sent = sent;
  }

  getPlugin(channelId: string): ChannelPluginDefinition | null {
    return channelId === this.plugin.id ? this.plugin : null;
  }

  getConfig(): Record<string, unknown> | undefined {
    if (!this.settings.mayRun) return undefined;
    return { enabled: true, accessPolicy: this.settings.accessPolicy };
  }

  getConfigRevision(): number {
    return this.settings.revision;
  }

  mayRun(): boolean {
    return this.settings.mayRun;
  }

  getStatus(): ChannelStatus {
    return this.settings.status;
  }

  getState(): ChannelStateStore {
    return {
      get: (key) => this.#state.get(key),
      set: (key, value) => void this.#state.set(key, value),
      delete: (key) => void this.#state.delete(key),
    };
  }

  async sendFinal(request: FinalMessageRequest): Promise<DeliveryOutcome> {
    this.sent.push(request);
    return { status: 'sent', receipts: [] };
  }
}

/** Creates the inbound side of one channel on real chats, turns and a real database. */
export async function createInboundFixture(
  plugin = createTestPlugin(),
  tryIntercept: (message: InboundMessage) => boolean = () => false,
): Promise<InboundFixture> {
  const chat = await createTestChat();
  const lifecycle = createTestLifecycle(chat);
  const secrets = createTestSecrets(chat.directory);
  const tools = new BuiltinToolRegistry();
  const sent: FinalMessageRequest[] = [];
  const notified: string[] = [];
  const windowEvents: string[] = [];
  const settings: InboundFixture['settings'] = {
    accessPolicy: 'open',
    revision: 1,
    status: 'connected',
    mayRun: true,
  };
  const channels = new TestChannels(plugin, settings, sent);
  const getScheduledTasks = createUserScheduler(chat.asUser, {
    execute: async () => ({ status: 'ok' }),
    findChatAccount: () => ({ channelId: 'slack', senderId: 'U1' }),
  });
  const open = (): InboundServices =>
    createInboundServices(
      {
        channels,
        tryIntercept,
        log: silentLogger,
      },
      {
        getChatSessions: () => chat,
        creation: lifecycle.creation,
        createNewSubChat: (chatId) => createNewSubChat(chatId, chat.routes),
        inputs: turnInputRepository,
        uploads: lifecycle.workspaces,
        listSkills: async () => [
          { name: 'Weekly Report', status: 'enabled', description: 'x'.repeat(40) },
          { name: 'Other', status: 'not_enabled', description: 'y'.repeat(41) },
        ],
        windows: {
          broadcastChatSessionUiEvent: (event) => void windowEvents.push(event),
          broadcastChatMessagesInvalidated: () => {},
        },
        tools,
        encryption: createIdentityEncryptionProvider(() => secrets),
        assertDeliverableFile: async (file) => {
          if (!file.startsWith(chat.directory)) throw new Error('Not deliverable');
          return path.resolve(file);
        },
        pauseOrphanedTasks: (orphan) => pauseOrphanedTasks(getScheduledTasks, orphan),
        notifyOfPairingRequest: (name) => void notified.push(name),
      },
    );
  const fixture: InboundFixture = {
    chat,
    services: open(),
    tools,
    sent,
    notified,
    windowEvents,
    settings,
    getScheduledTasks,
    deliver: (overrides) =>
      chat.asUser(() =>
        fixture.services.handleInboundEnvelope(
          createChannelInboundEnvelope(createMessage(overrides)),
        ),
      ),
    restart: () => void (fixture.services = open()),
    async settled(subChatId) {
      for (;;) {
        const turn = chat.sessions.getRunningTurn(subChatId);
        if (!turn) return;
        await turn.completion;
      }
    },
    sentTexts: () =>
      sent.flatMap(({ presentation }) => (presentation.kind === 'text' ? [presentation.text] : [])),
  };
  return fixture;
}
