import { randomUUID } from 'node:crypto';
import { cpSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { createTestEngines, type TestEngines } from '#main/lib/agent-engines/test/engines.ts';
import { closeDatabase, getDatabase, initDatabase } from '#main/lib/data/db/database.ts';
import { connectDatabase } from '#main/lib/data/db/open-database.ts';
import { getAllMessagesBySubChat } from '#main/lib/data/messages/message-lookups.ts';
import { saveMessage } from '#main/lib/data/messages/message-writes.ts';
import type { StoredMessage } from '#main/lib/data/messages/stored-message.ts';
import { publishConversationFact } from '#main/lib/data/session-history/conversation-facts.ts';
import { TurnInputRepository } from '#main/lib/data/turn-inputs/turn-input-repository.ts';
import { DefaultRuntimeInteractionCoordinator } from '#main/lib/permissions/interactions/interaction-coordinator.ts';
import type { SubmitMessageInput, SubmittedMessage } from '#shared/chat-session/submit-message.ts';
import type { ChatWindowPayloads } from '#shared/chat-session/window-events.ts';
import { silentLogger } from '#shared/logger.ts';
import type { ModelExecutionHarness } from '#shared/models/session-route.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import {
  type ChatSessions,
  type ChatSessionsDeps,
  createChatSessions,
} from '../create-chat-sessions.ts';
import { IdentityCompletions } from '../fan-out/identity-completions.ts';
import { StreamErrorPrechecks } from '../fan-out/stream-error-prechecks.ts';
import { ChatWindowBroadcast } from '../fan-out/window-broadcast.ts';
import { RuntimeMediaAssetStore } from '../media/runtime-media-asset-store.ts';
import { buildMainSessionSystemPrompt, toSystemPromptPolicy } from '../prompt/system-prompt.ts';
import { transcriptReader } from '../replay/transcript-reader.ts';
import { submitMessage } from '../submission/submit-message.ts';
import { AgentTurnEventStream } from '../turn-events/agent-turn-event-stream.ts';
import { SilentDebugObserver } from './silent-debug-observer.ts';

type WindowEvent = {
  [Channel in keyof ChatWindowPayloads]: { channel: Channel; payload: ChatWindowPayloads[Channel] };
}[keyof ChatWindowPayloads];

export interface TestChat extends TestEngines, ChatSessions {
  /** The events that were sent to the windows. */
  events: WindowEvent[];
  turnEvents: AgentTurnEventStream;
  prechecks: StreamErrorPrechecks;
  interactions: DefaultRuntimeInteractionCoordinator;
  /** Returns the body of the latest request to the model, as JSON text. */
  lastModelRequest: () => string;
  submit: (text: string, more?: Partial<SubmitMessageInput>) => Promise<SubmittedMessage>;
  /** Resolves when no turn is running and none can start. */
  idle: () => Promise<void>;
  messages: () => StoredMessage[];
  /** Simulates killing the process and starting the application again. */
  crash: () => Promise<TestChat>;
}

interface TestChatOptions {
  silenceLimit?: number;
  debug?: ChatSessionsDeps['debug'];
  getDeferredServices?: ChatSessionsDeps['getDeferredServices'];
  displayCall?: ChatSessionsDeps['displayCall'];
  titles?: ChatSessionsDeps['titles'];
  tracking?: ChatSessionsDeps['tracking'];
  approvePrompt?: ChatSessionsDeps['approvePrompt'];
  messages?: ChatSessionsDeps['projection']['messages'];
  /** Replaces the harness of the conversation's route. */
  harness?: ModelExecutionHarness;
  /** Adds to the agent's options. */
  agentOptions?: ChatSessionsDeps['buildAgentOptions'];
  pluginRuntime?: ChatSessionsDeps['pluginRuntime'];
}

/** Creates a signed-in user's conversation with a real database, agent and back end, and a fake window. */
export async function createTestChat(options: TestChatOptions = {}): Promise<TestChat> {
  return openChat(await createTestEngines(), options);
}

function openChat(engines: TestEngines, options: TestChatOptions): TestChat {
  const { silenceLimit = 10_000, approvePrompt = async ({ prompt }) => prompt } = options;
  const { asUser, directory, runtimes, routes } = engines;
  const events: WindowEvent[] = [];
  const send = (channel: string, payload: unknown): void => {
    events.push({ channel, payload } as WindowEvent);
  };
  const window = { role: 'main', isClosed: false, page: { send, address: '/', isLoading: false } };
  const turnEvents = new AgentTurnEventStream({ log: silentLogger });
  const prechecks = new StreamErrorPrechecks();
  const interactions = new DefaultRuntimeInteractionCoordinator({
    windows: { broadcastToAllWindows: send },
    isRecommendedAutoSelectEnabled: () => false,
    log: silentLogger,
  });
  const chat = createChatSessions({
    inputs: new TurnInputRepository(),
    runtimes,
    routes: {
      async resolveSessionRoute(subChatId) {
        const model = await routes.resolveSessionRoute(subChatId);
        return {
          ...model,
          route: {
            ...model.route,
            harness: options.harness ?? model.route.harness,
            ...(options.harness === 'codex' && { apiProtocol: 'openai_responses' }),
          },
        };
      },
    },
    windows: new ChatWindowBroadcast({ listWindows: () => [window] }),
    getDeferredServices: options.getDeferredServices,
    displayCall: options.displayCall,
    turnEvents,
    prechecks,
    approvals: { rejectPendingApprovalsForUserStop: () => {} },
    interactions,
    completions: new IdentityCompletions(),
    catalog: engines.catalog,
    projection: {
      messages: options.messages ?? { saveMessage },
      publishFact: publishConversationFact,
    },
    mediaStore: new RuntimeMediaAssetStore({ getUploadsDirectory: () => directory }),
    buildAgentOptions: ({ policy, cwd, ...session }) => ({
      systemPrompt: buildMainSessionSystemPrompt({
        ...toSystemPromptPolicy(policy),
        // A short prompt keeps its own words out of assertions on the request.
        systemPromptTemplateOverride: policy.systemPromptTemplateOverride ?? 'You are Nuvi.',
        productName: 'Nuvi',
        language: 'en',
        searchToolName: 'WebSearch',
        cwd,
        homeDirectory: directory,
        platform: 'linux',
      }),
      canUseTool: async () => ({ behavior: 'allow' }),
      requestLimits: { maxAttempts: 2, retryDelay: 10, silenceLimit },
      ...options.agentOptions?.({ ...session, policy, cwd }),
    }),
    pluginRuntime: options.pluginRuntime,
    checkPrompt: async () => [],
    approvePrompt,
    tracking: options.tracking ?? { track: () => {} },
    isSteeringEnabled: () => true,
    workspaces: {
      getChatDirectory: () => path.join(directory, 'work'),
      getChatUploadsDirectoryById: () => path.join(directory, 'uploads'),
      resolveManagedAttachmentSource: () => null,
      resolveReadableChatUploadSource: async (filePath) => ({ filePath, workspaceRoot: '' }),
    },
    apiErrors: {},
    transcriptReader,
    getAgentHome: () => path.join(directory, 'config'),
    debug: options.debug ?? new SilentDebugObserver(),
    titles: options.titles ?? { nameTask: async () => {} },
    isPremiumEdition: () => false,
    log: silentLogger,
  });
  const submit: TestChat['submit'] = (text, more) =>
    asUser(() =>
      submitMessage(
        {
          chatId: 'chat',
          subChatId: 'sub-chat',
          userMessageId: randomUUID(),
          prompt: text,
          cwd: '',
          mode: 'agent',
          userMessageParts: [{ type: 'text', text, literal: true }],
          ...more,
        },
        chat.sessions,
        undefined,
        { adoptUpload: async (_chatId, file) => file, removeDownload: async () => {} },
      ),
    );
  return {
    ...engines,
    ...chat,
    events,
    turnEvents,
    prechecks,
    interactions,
    lastModelRequest() {
      const { received } = engines.account.backend.faultInjector;
      return JSON.stringify(received.findLast(({ path: at }) => at === '/v1/messages')?.body);
    },
    submit,
    async idle() {
      for (;;) {
        const turn = chat.sessions.getRunningTurn('sub-chat');
        if (!turn) return;
        await turn.completion;
      }
    },
    messages: () => asUser(() => getAllMessagesBySubChat('sub-chat')),
    async crash() {
      const config = path.join(directory, 'config');
      const kept = temporaryDirectory();
      const databaseFile = path.join(kept, 'after-crash.db');
      writeFileSync(databaseFile, getDatabase().$client.serialize());
      // The agent may not have written anything yet.
      mkdirSync(config, { recursive: true });
      cpSync(config, path.join(kept, 'config'), { recursive: true });

      await chat.sessions.dispose();
      await runtimes.closeMainSessionRuntimeSet('shutdown');
      closeDatabase();
      initDatabase({ consume: () => connectDatabase(databaseFile) });
      rmSync(config, { recursive: true });
      cpSync(path.join(kept, 'config'), config, { recursive: true });
      return openChat(engines, options);
    },
  };
}
