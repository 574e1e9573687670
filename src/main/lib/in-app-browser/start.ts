import { existsSync } from 'node:fs';
import path from 'node:path';
import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { captureLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { getChatLifecycle } from '#main/lib/chat-sessions/lifecycle/chat-lifecycle.ts';
import { getSubChatRecord } from '#main/lib/data/chats/page-records.ts';
import { isDatabaseOpen, prepared } from '#main/lib/data/db/database.ts';
import { checkSubChatIdentityAccess } from '#main/lib/data/ownership.ts';
import { getDeviceUserDataDir } from '#main/lib/data/paths/path-manager.ts';
import { askInDialog } from '#main/lib/desktop/ask-in-dialog.ts';
import { t } from '#main/lib/desktop/language.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { windowManager } from '#main/lib/desktop/window-manager.ts';
import { getFileService } from '#main/lib/files/access/file-service.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getProxyController } from '#main/lib/network/proxy/proxy-controller.ts';
import { resolvePageLink } from '#main/lib/pages/published-pages.ts';
import { getPages } from '#main/lib/pages/start.ts';
import { getDownloadsDirectory } from '#main/lib/system/downloads-directory.ts';
import { LazyService } from '#main/lib/system/lifecycle/lazy-service.ts';
import type { ShellWindow } from '#platform/shell/api.ts';
import type { GuestPermission } from '#platform/shell/guests/api.ts';
import type { Guest } from '#platform/shell/guests/api.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { ExternalLinks } from './guests/external-links.ts';
import { createInAppBrowser, type InAppBrowser } from './in-app-browser.ts';
import { getExternalLinkOpener } from './links/open-external.ts';
import { SiteCredentials } from './sites/site-credentials.ts';
import { SiteIdentity } from './sites/site-identity.ts';

const restoreFileName = 'in-app-browser-tabs.json';

const browser = new LazyService<InAppBrowser>(createApplicationBrowser);

const siteCredentials = new LazyService(() => new SiteCredentials());

export const getInAppBrowser = browser.get;
export const followInAppBrowser = browser.follow;
/** Signs guests in to the product's own sites. */
export const getSiteCredentials = siteCredentials.get;

/** Decide what the pages of embedded applications may use, such as the camera. One that agrees is enough. */
export const sitePermissions = new Set<(origin: string, permission: GuestPermission) => boolean>();

const getRestoreFilePath = (): string => path.join(getDeviceUserDataDir(), restoreFileName);

function createApplicationBrowser(): InAppBrowser {
  const { app, guests } = getShell();
  const findWindow = (id: number) => windowManager.getAll().find((window) => window.id === id);
  return createInAppBrowser({
    guests,
    identity: new SiteIdentity({ getAuthManager: getAuthManagerV2 }),
    links: new ExternalLinks({
      openExternalWithAuth: (url) => getExternalLinkOpener().openResolvedExternal(url),
      openApplicationLink: (url) => app.openApplicationLink(url),
      ask: askInDialog,
      findWindow,
      t,
    }),
    findWindow,
    hasConversation: (subChatId) =>
      checkSubChatIdentityAccess(subChatId, captureLocalIdentityScope()),
    authorizeFile: (subChatId, file) => getFileService().authorize({ subChatId, path: file }),
    resolveLink: (url) => resolvePageLink(getPages(), url),
    // There is no screen yet on which the user could allow other sites anything.
    maySiteUse: (origin, permission) =>
      Array.from(sitePermissions).some((allows) => allows(origin, permission)),
    registerChromiumProxyPartition: (partition) =>
      getProxyController().registerChromiumProxyPartition(partition),
    getRestoreFilePath,
    downloadsDirectory: getDownloadsDirectory(),
    log: createCategoryLogger('InAppBrowser'),
  });
}

/** Keeps the in-app browser in line with the application, from its first use or if an earlier run has left tabs. */
export function startInAppBrowser(): Dispose {
  const stop = followInAppBrowser(followApplication);
  if (existsSync(getRestoreFilePath())) getInAppBrowser();
  return stop;
}

/** Follows the windows, the signed-in identity and deleted tasks, until disposed. */
function followApplication(used: InAppBrowser): Dispose {
  const { identity, sessions, mounting, downloads, restoreFile } = used;
  const followWindow = (window: ShellWindow): void => {
    window.onClosed(() => sessions.onWindowClosed(window));
    window.page.onUnloaded(() => mounting.onHostUnloaded(window));
  };
  windowManager.getAll().forEach(followWindow);
  const { windows } = getShell();
  const disposals = [
    windows.onCreated(followWindow),
    identity.onAdvanced(() => {
      sessions.releaseInAppBrowserTabsForIdentityChange();
      downloads.releaseForIdentityChange(identity.peekInAppBrowserIdentityGeneration());
      getSiteCredentials().invalidate();
    }),
    used.onGuestMounted(({ guest }) => void signInGuest(guest, identity.profile.identityKey)),
    siteCredentials.follow((credentials) => () => credentials.dispose()),
    getChatLifecycle().deletion.registerSubChatCleanup((subChatId) => {
      // A task that goes to the trash can be restored, and its tabs with it.
      const isInTrash = getSubChatRecord(subChatId)?.chat.deletedAt;
      sessions.releaseSession({ subChatId }, { keepsTabs: !isInTrash });
    }),
    () => identity.dispose(),
    () => sessions.disposeAllInAppBrowserTabs(),
  ];
  identity.synchronizeIdentity();
  if (isDatabaseOpen()) {
    const findConversation = prepared<{ id: string }>('SELECT id FROM sub_chats WHERE id = $id');
    restoreFile.forgetDeletedConversations((id) => findConversation.get({ id }) !== undefined);
  }
  return () => disposeAll(disposals);
}

/** Signs a guest of an identity in to the product's own sites until it closes. Call it before the guest loads a page. */
export async function signInGuest(guest: Guest, identityKey: string | null): Promise<void> {
  const session = await getShell().guests.session(guest.partition);
  if (!guest.isClosed) guest.onClosed(getSiteCredentials().use(session, identityKey));
}
