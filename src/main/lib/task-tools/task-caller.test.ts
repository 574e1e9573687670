import { expect, test } from 'vitest';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { captureIdentityMcpTaskCaller, findIdentityMcpTask } from './task-caller.ts';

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
