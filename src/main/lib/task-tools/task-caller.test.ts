import { expect, test } from 'vitest';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { captureIdentityMcpTaskCaller, findIdentityMcpTask } from './task-caller.ts';

test("a guest's agent reaches only its own task and those that it has started", () =>
  runWithTestIdentity(async () => {
    openTestDatabase();
    const own = createTestConversation();
    const ext = JSON.stringify({ startedByChatId: own.chatId });
    const tasks = {
      own,
      started: createTestConversation({ ext }),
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
    expect(listReachable('owner')).toEqual(['own', 'started', 'private']);
    expect(listReachable('guest')).toEqual(['own', 'started']);
  }));
