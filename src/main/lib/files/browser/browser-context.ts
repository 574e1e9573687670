import { assertChatInCurrentMode } from '#main/lib/data/chats/chat-records.ts';
import { getCurrentSessionNamespace } from '#main/lib/data/chats/core/session-namespace.ts';
import { readCreatedChatAggregateForSubChat } from '#main/lib/data/drafts/created-chat.ts';
import { authStatusService } from '#main/auth/auth-status.ts';
import { resolveChatFileContextBySubChatId } from '#main/lib/data/chats/file-context.ts';
import type { BrowserContext, BrowserRoot } from '#shared/files/workspace-browser.ts';
import { fail } from './failure.ts';

interface Account {
  authState: string;
  loggedIn: boolean;
  userId?: string | null;
  orgId?: string | null;
  teamId?: string | null;
}

interface TaskFolders {
  worktreePath?: string | null;
  outputDirectory?: string | null;
  additionalDirectories: readonly string[];
}

/** Returns the folders that a task's file browser shows. */
export function readTaskWorkspaceBrowserContext(
  chatId: string,
  subChatId: string,
  account: Account = authStatusService.getCachedStatus(),
): BrowserContext {
  const { chat, subChat } = readCreatedChatAggregateForSubChat(subChatId);
  const isTask = chat?.id === chatId && !chat.deletedAt && (chat.chatType ?? 'task') === 'task';
  if (!subChat || !isTask) fail('Task workspace is required');
  assertChatInCurrentMode(chat);
  if (account.authState !== 'logged_in' || !account.loggedIn || !account.userId) {
    fail('A signed-in identity is required');
  }
  const folders = resolveChatFileContextBySubChatId(subChatId);
  if (folders?.chatId !== chatId) fail('Task workspace is unavailable');
  const signature = JSON.stringify([
    account.userId,
    account.orgId ?? account.teamId ?? null,
    getCurrentSessionNamespace(),
    chat.localProjectId,
    folders,
  ]);
  return { roots: listRoots(folders), signature };
}

/** Lists each folder once, under its first role. */
export function listRoots(folders: TaskFolders): BrowserRoot[] {
  const roots: BrowserRoot[] = [
    { id: 'project', type: 'project', path: folders.worktreePath ?? '' },
    { id: 'output', type: 'output', path: folders.outputDirectory ?? '' },
    ...folders.additionalDirectories.map((path, index): BrowserRoot => ({
      id: `additional:${index}`,
      type: 'additional',
      path,
    })),
  ];
  return roots.filter(
    ({ path }, index) => path !== '' && roots.findIndex((root) => root.path === path) === index,
  );
}
