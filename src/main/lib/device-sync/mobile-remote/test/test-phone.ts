import { randomUUID } from 'node:crypto';
import { onTestFinished } from 'vitest';
import { createTestLifecycle } from '#main/lib/chat-sessions/lifecycle/test/test-lifecycle.ts';
import type { TestChat } from '#main/lib/chat-sessions/test/test-chat.ts';
import { chats } from '#main/lib/data/chats/schema.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { markLocalContentRead } from '#main/lib/desktop-presence/unread/read-content.ts';
import { createDesktopUnreadRepository } from '#main/lib/desktop/unread/unread-repository.ts';
import { TurnInputRepository } from '#main/lib/data/turn-inputs/turn-input-repository.ts';
import { isRecord } from '#shared/json.ts';
import { silentLogger } from '#shared/logger.ts';
import type { SessionEventRecord } from '../../session-sdk/api.ts';
import { createRealSessionSdk, type RealSessionSdk } from '../../session-sdk/acp-host-runtime.ts';
import { assembleMobileRemote } from '../assemble-mobile-remote.ts';

const runtimeId = 'computer';
/** The id of the test chat's task. */
export const sessionId = 'chat';

/** Switches remote access on, and returns a phone that works with the task. */
export async function connectPhone(chat: TestChat) {
  getDatabase().update(chats).set({ worktreePath: chat.directory }).run();
  const read: string[] = [];
  let real: RealSessionSdk | undefined;
  const service = chat.asUser(() =>
    assembleMobileRemote({
      runtimeId,
      chatSessions: chat,
      creation: createTestLifecycle(chat).creation,
      inputs: new TurnInputRepository(),
      interactions: chat.interactions,
      turnEvents: chat.turnEvents,
      hasAgent: () => false,
      closeIdleAgent: async () => true,
      getMemoryDirectory: () => '',
      explainCommand: async () => 'Lists the files',
      markRead(answers) {
        read.push(...answers.messageIds);
        const repository = createDesktopUnreadRepository();
        markLocalContentRead(answers, { repository, captureOwner: () => 'owner' });
      },
      publish: (publication) => real!.sdk.publishSessionEvent(publication),
      hasAssistantAccess: true,
      log: silentLogger,
    }),
  );
  real = chat.asUser(() => createRealSessionSdk(runtimeId, service.providers));
  const { sdk } = real;
  await chat.asUser(() => service.start());
  let isConnected = true;
  const disconnect = async (): Promise<void> => {
    if (isConnected) await chat.asUser(() => service.dispose());
    isConnected = false;
  };
  onTestFinished(disconnect);

  const deadlineAt = '2100-01-01T00:00:00Z';
  const request = () => ({
    context: { requestId: randomUUID(), runtimeId, deadlineAt },
    sessionId,
  });
  const readLog = async (task = sessionId): Promise<SessionEventRecord[]> => {
    const range = { sessionId: task, afterSeq: 0, pageSize: 500 };
    return (await sdk.listSessionEvents({ ...request(), ...range })).events;
  };
  return {
    sdk,
    /** The answers that count as read. */
    seen: read,
    disconnect,
    request,
    readLog,
    read: async (task?: string) => (await readLog(task)).flatMap(describeEvent),
    send: (method: string, params: object, operationId = randomUUID()) =>
      sdk.dispatchAcp({
        ...request(),
        operationId,
        jsonRpcMessage: {
          jsonrpc: '2.0',
          id: operationId,
          method,
          params: { sessionId, ...params },
        },
      }),
  };
}

/** Returns what a phone shows of the event. */
export function describeEvent({ raw }: SessionEventRecord): string[] {
  const { method, params, result, error } = raw;
  if (isRecord(error)) return [`failed: ${String(error.message)}`];
  if (isRecord(result)) return [String(result.stopReason)];
  if (!isRecord(params)) return [];
  if (method === 'session/prompt') return [`> ${textOf(params.prompt)}`];
  if (method === 'session/request_permission') return ['?'];
  const update = isRecord(params.update) ? params.update : {};
  if (update.sessionUpdate === 'agent_message_chunk') return [textOf([update.content])];
  return update.sessionUpdate === 'tool_call' ? [`tool: ${String(update.title)}`] : [];
}

const textOf = (blocks: unknown): string =>
  (blocks as { text?: string }[]).map(({ text }) => text ?? '').join('');

export const prompt = (text: string) => ({ prompt: [{ type: 'text', text }] });
