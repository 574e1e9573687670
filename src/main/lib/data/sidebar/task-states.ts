import type { SidebarTask } from '#shared/sidebar/sidebar-records.ts';

/** The services that know what each conversation is doing. */
export interface TaskStateSources {
  sessions: {
    /** Returns the ids of the sub-chats that have a running turn. */
    getRunningTaskIds(): string[];
    getRunningTurn(subChatId: string): { chatId: string } | undefined;
  };
  interactions: { snapshot(subChatId: string): readonly unknown[] };
  unread: {
    /** Returns the tasks of the current identity that have a result which the user has not seen. */
    getUnreadChatIds(): ReadonlySet<string>;
  };
}

/** Adds the live state and the unread mark to the tasks. */
export function showTaskStates(
  tasks: SidebarTask[],
  { sessions, interactions, unread }: TaskStateSources,
): SidebarTask[] {
  const running = new Map<string, 'working' | 'waiting'>();
  for (const subChatId of sessions.getRunningTaskIds()) {
    const chatId = sessions.getRunningTurn(subChatId)?.chatId;
    const isWaiting = interactions.snapshot(subChatId).length > 0;
    if (chatId && running.get(chatId) !== 'waiting') {
      running.set(chatId, isWaiting ? 'waiting' : 'working');
    }
  }
  const unreadIds = unread.getUnreadChatIds();
  for (const task of tasks) {
    task.state = running.get(task.id) ?? task.state;
    task.isUnread = unreadIds.has(task.id);
  }
  return tasks;
}
