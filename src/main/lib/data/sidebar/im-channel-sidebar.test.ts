import { expect, it } from 'vitest';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { archiveChatsBatch } from '../chats/archive-chats.ts';
import { notifyManagedConversationChanged } from '../chats/core/conversation-changes.ts';
import { listActiveTasks } from './sidebar-tasks.ts';
import { listImChannelSidebar, watchImChannelSidebar } from './im-channel-sidebar.ts';

const idle = {
  sessions: { getRunningTaskIds: () => [], getRunningTurn: () => undefined },
  interactions: { snapshot: () => [] },
  unread: { getUnreadChatIds: () => new Set<string>() },
};

it('lists conversations with the tasks that they have started or are bound to', () => {
  openTestDatabase();
  runWithTestIdentity(() => {
    const task = createTestConversation({ name: 'Report' }).chatId;
    const slack = { channelPlatform: 'slack', boundToChatId: task };
    const im = { chatType: 'im', ext: JSON.stringify(slack) } as const;
    const ann = createTestConversation({ ...im, name: 'Ann' }).chatId;
    const archived = createTestConversation(im).chatId;
    createTestConversation({ ...im, owner: 'bob' });
    const started = createTestConversation({ sourceChatId: ann }).chatId;
    createTestConversation({ sourceChatId: archived });
    archiveChatsBatch([archived]);
    const rows = listImChannelSidebar(idle);
    expect(rows).toMatchObject([
      {
        chatId: ann,
        chatName: 'Ann',
        sourceChatId: null,
        boundTo: { chatId: task, name: 'Report' },
      },
      { chatId: started, channelPlatform: 'slack', sourceChatId: ann, boundTo: null },
    ]);
    expect(rows).toHaveLength(2);
  });
});

it('lists every task that the ordinary tasks leave out', () => {
  openTestDatabase();
  const ext = JSON.stringify({ channelPlatform: 'slack' });
  const { chatId: sourceChatId } = createTestConversation({ chatType: 'im', ext });
  const count = 510;
  for (let index = 0; index < count; index += 1) createTestConversation({ sourceChatId });
  runWithTestIdentity(() => {
    expect(listActiveTasks(10)).toEqual([]);
    expect(listImChannelSidebar(idle)).toHaveLength(count + 1);
  });
});

it('announces only changes that concern the list', async () => {
  openTestDatabase();
  await runWithTestIdentity(async () => {
    const { chatId: task } = createTestConversation();
    const { chatId: talk } = createTestConversation({ chatType: 'im' });
    const changes = watchImChannelSidebar();
    const first = changes.next();
    let hasFired = false;
    void first.then(() => (hasFired = true));
    notifyManagedConversationChanged(task, 'updated');
    await new Promise(setImmediate);
    expect(hasFired).toBe(false);
    notifyManagedConversationChanged(talk, 'updated');
    expect(await first).toEqual({ done: false, value: undefined });
    await changes.return();
  });
});

it('announces that a task to which a conversation is bound has a new name', async () => {
  openTestDatabase();
  await runWithTestIdentity(async () => {
    const { chatId: task } = createTestConversation();
    const ext = JSON.stringify({ channelPlatform: 'slack', boundToChatId: task });
    createTestConversation({ chatType: 'im', ext });
    const changes = watchImChannelSidebar();
    const first = changes.next();
    notifyManagedConversationChanged(task, 'updated');
    expect(await first).toEqual({ done: false, value: undefined });
    await changes.return();
  });
});
