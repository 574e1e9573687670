import { randomUUID } from 'node:crypto';
import { mkdirSync } from 'node:fs';
import path from 'node:path';
import { onTestFinished } from 'vitest';
import { AsyncInputQueue } from '#shared/async/async-input-queue.ts';
import type { SdkMessage, SdkResultMessage } from '#shared/model-api/sdk-messages.ts';
import type { PromptMessage, QueryOptions } from '../options.ts';
import { type Query, query } from '../query.ts';
import { mainSessionTranscriptPath, withSdkConfigDirectory } from '../session/transcript-paths.ts';

export interface TestSession {
  agent: Query;
  cwd: string;
  transcript: string;
  /** All messages that the session has emitted so far. */
  messages: SdkMessage[];
  send: (text: string, more?: Partial<PromptMessage>) => void;
  /** Sends the text, if there is one, and waits for the next result. */
  turn: (text?: string) => Promise<SdkResultMessage>;
  /** Resolves with the next message that passes the test. */
  seen: (test: (message: SdkMessage) => boolean) => Promise<SdkMessage>;
}

/** Opens a session in `directory` that allows every call and retries without delay. */
export async function openSession(
  directory: string,
  baseUrl: string,
  options: Partial<QueryOptions> = {},
): Promise<TestSession> {
  const cwd = path.join(directory, 'work');
  mkdirSync(cwd, { recursive: true });
  const prompt = new AsyncInputQueue<PromptMessage>();
  const config = path.join(directory, 'config');
  const agent = await withSdkConfigDirectory(config, async () =>
    query({
      prompt,
      options: {
        sessionId: 'session-1',
        cwd,
        temporaryDirectory: path.join(directory, 'tmp'),
        transport: { fetch, fetchPage: fetch, baseUrl },
        model: () => ({ id: 'practice', contextWindow: 100_000, maxOutputTokens: 1000 }),
        requestLimits: { maxAttempts: 3, retryDelay: 1 },
        canUseTool: async () => ({ behavior: 'allow' }),
        ...options,
      },
    }),
  );
  onTestFinished(() => agent.close());
  await agent.initializationResult();

  const messages: SdkMessage[] = [];
  const waiting = new Set<(message: SdkMessage) => void>();
  void (async () => {
    for await (const message of agent) {
      messages.push(message);
      for (const listener of waiting) listener(message);
    }
  })();
  const seen = (test: (message: SdkMessage) => boolean): Promise<SdkMessage> =>
    new Promise((resolve) => {
      const listener = (message: SdkMessage): void => {
        if (!test(message)) return;
        waiting.delete(listener);
        resolve(message);
      };
      waiting.add(listener);
    });
  const send: TestSession['send'] = (text, more = {}) =>
    prompt.push({
      type: 'user',
      uuid: randomUUID(),
      parent_tool_use_id: null,
      message: { role: 'user', content: text },
      ...more,
    });
  return {
    agent,
    cwd,
    transcript: mainSessionTranscriptPath(cwd, 'session-1', config),
    messages,
    send,
    seen,
    turn: async (text) => {
      const result = seen((message) => message.type === 'result');
      if (text !== undefined) send(text);
      return (await result) as SdkResultMessage;
    },
  };
}
