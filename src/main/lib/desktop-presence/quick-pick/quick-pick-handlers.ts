import * as z from 'zod';
import { captureLocalIdentityScope, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { assertChatIdentityAccess } from '#main/lib/data/ownership.ts';
import { pageMessages } from '#main/lib/desktop/deep-links/page-messages.ts';
import { desktopApiIpc } from '#main/lib/desktop/ipc/desktop-api-ipc.ts';
import { bringToFront, windowManager } from '#main/lib/desktop/window-manager.ts';
import { getQuickPick } from './quick-pick.ts';

/** Serves the page of the quick pick. */
export function registerQuickPickHandlers(): void {
  desktopApiIpc.handle('quickpick:hide', z.tuple([]), () => getQuickPick().hide());
  desktopApiIpc.handle('quickpick:set-content-height', z.tuple([z.number()]), (_from, height) =>
    getQuickPick().resizeQuickPickWindowToContentHeight(height),
  );
  desktopApiIpc.handle(
    'quickpick:open-main-with-task',
    z.tuple([z.string().nullable(), z.string().nullable()]).rest(z.unknown()),
    (_from, chatId, subChatId) => openMainWithTask(chatId, subChatId),
  );
}

/** Brings the main window to the front and opens the task in it, if one is given. */
async function openMainWithTask(chatId: string | null, subChatId: string | null): Promise<void> {
  await getQuickPick().hide();
  const open = windowManager.getMainWorkspaceWindow();
  const window = open ?? (await windowManager.createMainWindow());
  // Also for a task that is gone by now, because the list has closed and would leave the user with nothing.
  bringToFront(window, { retry: true });
  if (chatId === null) return;
  const scope = captureLocalIdentityScope();
  runWithChatIdentityScope(scope, () => assertChatIdentityAccess(chatId, scope));
  const event = { view: 'chat', chatId, subChatId: subChatId ?? undefined };
  pageMessages.sendDeeplinkMessage(window, { channel: 'main-window:navigate', event }, scope);
}
