import { randomUUID } from 'node:crypto';
import { cpSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { createTestEngines, type TestEngines } from '#main/lib/agent-engines/test/engines.ts';
import { closeDatabase, getDatabase, initDatabase } from '#main/lib/data/db/database.ts';
import { connectDatabase } from '#main/lib/data/db/open-database.ts';
import { getAllMessagesBySubChat } from '#main/lib/data/messages/message-lookups.ts';
import { saveMessage } from '#main/lib/data/messages/message-writes.ts';
import type { StoredMessage } from '#main/lib/data/messages/stored-message.ts';
import { TurnInputRepository } from '#main/lib/data/turn-inputs/turn-input-repository.ts';
import type { SubmitMessageInput, SubmittedMessage } from '#shared/chat-session/submit-message.ts';
import type { ChatWindowPayloads } from '#shared/chat-session/window-events.ts';
import { silentLogger } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import {
  type ChatSessions,
  type ChatSessionsDeps,
  createChatSessions,
} from '../create-chat-sessions.ts';
import { IdentityCompletions } from '../fan-out/identity-completions.ts';
import { ChatWindowBroadcast } from '../fan-out/window-broadcast.ts';
import { RuntimeMediaAssetStore } from '../media/runtime-media-asset-store.ts';
import { submitMessage } from '../submission/submit-message.ts';

type WindowEvent = {
  [Channel in keyof ChatWindowPayloads]: { channel: Channel; payload: ChatWindowPayloads[Channel] };
}[keyof ChatWindowPayloads];

export interface TestChat extends TestEngines, ChatSessions {
  /** What the windows have heard. */
  events: WindowEvent[];
  submit: (text: string, more?: Partial<SubmitMessageInput>) => Promise<SubmittedMessage>;
  /** Settles when nothing runs and nothing can start. */
  idle: () => Promise<void>;
  messages: () => StoredMessage[];
  /** As if the process had been killed now, and the application started again. */
  crash: () => Promise<TestChat>;
}

interface TestChatOptions {
  silenceLimit?: number;
  approvePrompt?: ChatSessionsDeps['approvePrompt'];
  messages?: ChatSessionsDeps['messages'];
}

/** A conversation of a signed-in user with everything that is behind it, but no windows. */
export async function createTestChat(options: TestChatOptions = {}): Promise<TestChat> {
  return openChat(await createTestEngines(), options);
}

function openChat(engines: TestEngines, options: TestChatOptions): TestChat {
  const { silenceLimit = 10_000, approvePrompt = async ({ prompt }) => prompt } = options;
  const { asUser, directory, runtimes, routes } = engines;
  const events: WindowEvent[] = [];
  const broadcast = (channel: string, payload: unknown): void => {
    events.push({ channel, payload } as WindowEvent);
  };
  const chat = createChatSessions({
    inputs: new TurnInputRepository(),
    runtimes,
    routes,
    windows: new ChatWindowBroadcast({ desktop: { broadcast } }),
    interactions: { snapshot: () => [] },
    completions: new IdentityCompletions(),
    catalog: engines.catalog,
    messages: options.messages ?? { saveMessage },
    mediaStore: new RuntimeMediaAssetStore({ getUploadsDirectory: () => directory }),
    buildAgentOptions: () => ({
      canUseTool: async () => ({ behavior: 'allow' }),
      requestLimits: { maxAttempts: 2, retryDelay: 10, silenceLimit },
    }),
    checkPrompt: async () => [],
    approvePrompt,
    tracking: { track: () => {} },
    isSteeringEnabled: () => true,
    workspaces: {
      getChatDirectory: () => path.join(directory, 'work'),
      getChatUploadsDirectoryById: () => path.join(directory, 'uploads'),
      resolveManagedAttachmentSource: () => null,
      resolveReadableChatUploadSource: async (file) => file,
    },
    publishFact: () => {},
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
      ),
    );
  return {
    ...engines,
    ...chat,
    events,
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
