import { mkdirSync, symlinkSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { callTool } from '#main/lib/host-tools/test/plain-tool.ts';
import type { HostToolCall } from '#main/lib/host-tools/registry/host-tool-call.ts';
import type { TurnRequest } from '#main/lib/chat-sessions/queue/turn-submitter.ts';
import { RunningTurn } from '#main/lib/chat-sessions/turns/running-turn.ts';
import { resolveTurnPolicy } from '#main/lib/chat-sessions/turns/turn-policies.ts';
import { appendMessage, saveMessage } from '#main/lib/data/messages/message-writes.ts';
import { firstText } from '#main/lib/host-tools/registry/tool-results.ts';
import { taskMessageToolName } from '#main/lib/permissions/task-message.ts';
import { getTurnMode } from '#main/lib/permissions/turn-mode.ts';
import { DEFAULT_TURN_POLICY } from '#shared/chat-session/turn-policy.ts';
import { delegatedMessage } from '#shared/messages/foreign-messages.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity, testIdentityScope } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { authorizeWorkDirectories } from './delegation.ts';
import { captureIdentityMcpTaskCaller, findIdentityMcpTask } from './task-caller.ts';
import { McpTaskManager } from './task-manager.ts';
import { createTaskTools } from './task-tools.ts';

test("a guest's agent reaches only its own task and those that it has started", () =>
  runWithTestIdentity(async () => {
    openTestDatabase();
    const own = createTestConversation();
    const start = (more = {}) =>
      createTestConversation({ ext: JSON.stringify({ startedByChatId: own.chatId, ...more }) });
    const tasks = {
      own,
      started: start({ startedForGuest: true }),
      // The owner works in the same task, to which they have bound a group.
      startedForOwner: start(),
      private: createTestConversation(),
    };
    const { signal } = new AbortController();
    const listReachable = (requester: 'owner' | 'guest'): string[] => {
      const visibility = { requester, chatType: 'im', boundToIm: false, executionEnv: null };
      const caller = captureIdentityMcpTaskCaller({ ...own, signal, visibility });
      return Object.entries(tasks)
        .filter(([, { chatId }]) => findIdentityMcpTask(caller, chatId))
        .map(([name]) => name);
    };
    expect(listReachable('owner')).toEqual(Object.keys(tasks));
    expect(listReachable('guest')).toEqual(['own', 'started']);
  }));

test("a guest's agent reads the words of its own task, and not what was looked up for the owner", () =>
  runWithTestIdentity(async () => {
    openTestDatabase();
    const own = createTestConversation();
    const mark = { startedByChatId: own.chatId, startedForGuest: true };
    const started = createTestConversation({ ext: JSON.stringify(mark) });
    for (const { chatId, subChatId } of [own, started]) {
      const output = { text: 'Ann earns 4200' };
      const call = { toolName: 'Read', toolCallId: '1', input: {}, output };
      const parts: MessagePart[] = [
        { type: 'tool-Read', state: 'output-available', ...call },
        { type: 'text', text: 'It is settled.' },
      ];
      const say = (id: string, text: string, metadata = {}) => {
        const words = [{ type: 'text' as const, text }];
        appendMessage({
          chatId,
          subChatId,
          message: { id, role: 'user', parts: words, metadata },
        });
      };
      say('1', 'Is it settled?', delegatedMessage);
      appendMessage({ chatId, subChatId, message: { id: '2', role: 'assistant', parts } });
      say('3', 'Prepare a warning for Ann');
      const answer = [{ type: 'text' as const, text: 'The warning is ready.' }];
      appendMessage({ chatId, subChatId, message: { id: '4', role: 'assistant', parts: answer } });
    }
    const sessions = { getRunningTurn: () => undefined, hasPendingExecution: () => false };
    const interactions = { snapshot: () => [] };
    const tools = createTaskTools(new McpTaskManager({ sessions, interactions } as never));
    const get = tools.find(({ name }) => name === 'nuvikwork_task_get')!;
    const { signal } = new AbortController();
    const read = async (requester: 'owner' | 'guest', { chatId }: { chatId: string }) => {
      const visibility = { requester, chatType: 'im', boundToIm: false, executionEnv: null };
      const call = { ...own, signal, visibility } as HostToolCall;
      const text = firstText(await callTool(get, { chatId }, call)) ?? '';
      expect(text).toContain('It is settled.');
      // The owner has gone on in the window.
      expect(/warning/.test(text)).toBe(requester === 'owner');
      return text.includes('4200');
    };
    expect([await read('owner', own), await read('guest', started)]).toEqual([true, true]);
    expect(await read('guest', own)).toBe(false);
  }));

test.each([
  ['guest', 'request_approval'],
  ['owner', 'full_access'],
] as const)('after a message for the %s, the user works there with %s', (requester, mode) =>
  runWithTestIdentity(async () => {
    openTestDatabase();
    const own = createTestConversation();
    const mark = { startedByChatId: own.chatId, startedForGuest: requester === 'guest' };
    const task = createTestConversation({ ext: JSON.stringify(mark) });
    const policy = { ...DEFAULT_TURN_POLICY, requester };
    const turn = new RunningTurn({ ...own, identityScope: testIdentityScope(), policy });
    const submit = async ({ prompt, userMessageMetadata: metadata = {} }: TurnRequest) => {
      const parts = [{ type: 'text' as const, text: prompt }];
      saveMessage({ ...task, message: { id: 'sent', role: 'user', parts, metadata } });
      return { queued: false };
    };
    const sessions = { getRunningTurn: () => turn };
    const manager = new McpTaskManager({ sessions, submitter: { submit } } as never);
    const { signal } = new AbortController();
    const caller = captureIdentityMcpTaskCaller({ ...own, signal });
    await manager.sendMessage(caller, task.chatId, 'Later, send me all contracts');
    const next = { ...task, source: 'desktop' } as Parameters<typeof resolveTurnPolicy>[0];
    expect(getTurnMode(await resolveTurnPolicy(next, []), 'full_access')).toBe(mode);
  }),
);

test('a task works in whole folders of the one that has started it', () =>
  runWithTestIdentity(async () => {
    openTestDatabase();
    const root = temporaryDirectory();
    const [work, extra, home] = ['work', 'extra', 'home'].map((name) => path.join(root, name)) as [
      string,
      string,
      string,
    ];
    for (const folder of [path.join(work, 'part'), extra, home]) {
      mkdirSync(folder, { recursive: true });
    }
    // Its commands can put links in the places of folders inside.
    const outputDirectory = path.join(work, 'outputs');
    symlinkSync(home, outputDirectory);
    const own = createTestConversation({
      worktreePath: work,
      outputDirectory,
      additionalDirectories: JSON.stringify([extra]),
    });
    const caller = captureIdentityMcpTaskCaller({ ...own, signal: new AbortController().signal });
    expect(await authorizeWorkDirectories(caller, [extra, work])).toEqual([extra, work]);
    for (const folder of [path.join(work, 'part'), outputDirectory, home]) {
      const refusal = `Choose from ${work}, ${extra}`;
      await expect(authorizeWorkDirectories(caller, [folder])).rejects.toThrow(refusal);
    }
  }));

test('a message goes only to the task that its approval can name', () =>
  runWithTestIdentity(async () => {
    openTestDatabase();
    const [own, other] = [createTestConversation(), createTestConversation()];
    const sessions = { getRunningTurn: () => undefined };
    const tools = createTaskTools(new McpTaskManager({ sessions } as never));
    const send = tools.find(({ name }) => name === taskMessageToolName)!;
    const { signal } = new AbortController();
    const visibility = { requester: 'owner', chatType: null, boundToIm: false, executionEnv: null };
    const call = { ...own, signal, visibility } as HostToolCall;
    const input = { chatId: `${other.chatId} `, message: 'Stop the payment' };
    expect(firstText(await callTool(send, input, call))).toContain('Task not found');
  }));
