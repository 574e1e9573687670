import { afterEach, expect, test } from 'vitest';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { markChatsDeleted } from '#main/lib/data/chats/archive-chats.ts';
import { listDeletedChats } from '#main/lib/data/chats/read-chats.ts';
import { moveTask } from '#main/lib/data/sidebar/operations/sidebar-moves.ts';
import { readSidebarLayout } from '#main/lib/data/sidebar/sidebar-layout.ts';
import {
  nkappInstalledDeskComponentCatalog,
  nkappSidebarCatalog,
} from '../../views/app-catalogs.ts';
import type { InstalledAppEntry } from '#shared/apps/views.ts';
import { watchSidebarTasks } from './sidebar-tasks.ts';

const states = {
  sessions: {
    getRunningTaskIds: () => ['answering'],
    getRunningTurn: () => ({ chatId: 'answering' }),
  },
  interactions: { snapshot: () => [] },
  unread: { getUnreadChatIds: () => new Set<string>() },
};
const admission = {
  read: () => ({ state: 'enabled', userAppsEnabled: true, generation: 1 }) as const,
  subscribe: () => () => {},
};

afterEach(() => {
  nkappInstalledDeskComponentCatalog.markPending();
  nkappSidebarCatalog.markPending();
});

test('the sidebar lists the conversations of applications, and the trash those that were deleted', async () => {
  openTestDatabase();
  const ext = JSON.stringify({ agentExecutionOwner: { appId: 'notes', appSessionId: 's' } });
  const at = (seconds: number) => ({ lastRoundStartedAt: new Date(seconds * 1000) });
  createTestConversation({ id: 'answering', name: 'Draft', ext, ...at(2) });
  createTestConversation({ id: 'older', ext, ...at(1) });
  createTestConversation({ ext, owner: 'bob' });
  createTestConversation({ ext: '{"agentExecutionOwner":{}}' });
  const { chatId: ordinary } = createTestConversation();
  await runWithTestIdentity(async () => {
    const groups = watchSidebarTasks(states, admission);
    expect(await groups.next()).toEqual({ done: false, value: [] });
    nkappSidebarCatalog.publish([]);
    expect((await groups.next()).value).toMatchObject([
      {
        appId: 'notes',
        name: 'notes',
        tasks: [{ id: 'answering', name: 'Draft', state: 'working' }, { id: 'older' }],
      },
    ]);
    const pin = (container: 'pinned' | 'recent') => {
      const expectedRevision = readSidebarLayout().revision;
      return moveTask({ taskId: 'answering', container: { type: container }, expectedRevision });
    };
    expect(pin('pinned').pinnedTaskIds).toEqual(['answering']);
    expect(pin('recent').pinnedTaskIds).toEqual([]);
    const intoProject = { type: 'project', projectId: 'taxes' } as const;
    expect(() =>
      moveTask({ taskId: 'answering', container: intoProject, expectedRevision: 2 }),
    ).toThrow('CHAT_NOT_MOVABLE');
    markChatsDeleted(['answering', ordinary]);
    expect((await groups.next()).value).toMatchObject([{ tasks: [{ id: 'older' }] }]);
    expect(
      listDeletedChats()
        .map(({ id }) => id)
        .toSorted(),
    ).toEqual(['answering', ordinary].toSorted());
    const app = { appId: 'notes', name: 'Field notes' } as InstalledAppEntry;
    for (const entries of [[app], []]) {
      nkappInstalledDeskComponentCatalog.publish(entries);
      expect((await groups.next()).value).toMatchObject([{ appId: 'notes', name: 'Field notes' }]);
    }
    await groups.return();

    nkappSidebarCatalog.markPending();
    const afterRestart = watchSidebarTasks(states, admission);
    const beforeStart = {
      appId: 'notes',
      name: 'Field notes',
      available: false,
      tasks: [{ id: 'older' }],
    };
    expect((await afterRestart.next()).value).toMatchObject([beforeStart]);
    await afterRestart.return();
  });
});
