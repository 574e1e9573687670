import type { SidebarTask } from '../sidebar/sidebar-records.ts';

/** A conversation of a chat platform, or a task that was started from one. */
export interface ImSidebarRow {
  chatId: string;
  chatName: string | null;
  channelPlatform: string;
  /** Null for the conversation itself, and otherwise the conversation that has started the task. */
  sourceChatId: string | null;
  /** The task that answers in this conversation, if it was bound to one. */
  boundTo: { chatId: string; name: string | null } | null;
  /** Its times and its state. */
  task: SidebarTask;
}
