import { notifyManagedConversationChanged } from '../../chats/core/conversation-changes.ts';
import { compareAndSwapSession } from '../../chats/chat-records.ts';
import { sessionTitleChanges } from '../../chats/session-changes.ts';
import { updateSubChat } from '../../chats/update-chats.ts';
import { withoutPinnedTask } from '../layout-orders.ts';
import { withSidebarTaskLayoutTransaction } from '../pinned-changes.ts';
import {
  assertSidebarTaskLayoutRevisionInTransaction,
  readLayout,
  writeLayoutIfChanged,
} from '../sidebar-layout.ts';
import { moveSidebarTaskToPinnedInTransaction } from './layout-moves.ts';

interface ChatManagementChange {
  /** Null removes the name. */
  readonly title?: string | null;
  readonly pinned?: boolean;
  readonly archived?: boolean;
}

/**
 * Renames, pins and archives a task in one step, for an application that shows it in a list. Changes nothing if the
 * task or the sidebar's order is no longer as the caller saw it.
 */
export function updateNativeChatManagement(
  { chatId, subChatId }: { readonly chatId: string; readonly subChatId: string },
  { title, pinned, archived }: ChatManagementChange,
  expected: {
    readonly version: number;
    readonly layoutRevision: number;
    readonly beforeCommit: () => void;
  },
): void {
  const name = title === undefined ? undefined : (title ?? '');
  withSidebarTaskLayoutTransaction(() => {
    assertSidebarTaskLayoutRevisionInTransaction(expected.layoutRevision);
    const archivedAt = archived ? new Date() : null;
    compareAndSwapSession({
      sessionId: chatId,
      expectedVersion: expected.version,
      patch: { ...(name !== undefined && { name }), ...(archived !== undefined && { archivedAt }) },
    });
    if (name !== undefined) updateSubChat(subChatId, { name });
    if (pinned !== undefined) setPinned(chatId, pinned);
    expected.beforeCommit();
  });
  const archiveChange = archived ? 'archived' : 'unarchived';
  notifyManagedConversationChanged(chatId, archived === undefined ? 'updated' : archiveChange);
  if (name !== undefined) sessionTitleChanges.emit({ chatId, subChatId, name });
}

function setPinned(taskId: string, pinned: boolean): void {
  const layout = readLayout();
  if (pinned) {
    moveSidebarTaskToPinnedInTransaction({ taskId, expectedRevision: layout.revision });
  } else writeLayoutIfChanged(withoutPinnedTask(layout, taskId), layout);
}
