import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import type { Sender, ShellWindow, Tray, TrayItem, TrayMenuEntry } from '#platform/shell/api.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { HOST_RENDERER_COMMANDS, type HostCommand } from '#shared/desktop-api/presence.ts';
import { errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { Translator } from '#shared/locale/translate.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ChatTarget } from '../desktop-identity.ts';
import type { DesktopRecentChat } from './recent-chats.ts';
import { buildTaskEntries, type MetadataTask } from './tray-menu.ts';
import type { TrayNotificationManager } from './tray-notification-manager.ts';
import { WindowDeliveries } from './window-deliveries.ts';

export interface TrayWindowFunctions {
  getMainWorkspaceWindow: () => ShellWindow | undefined;
  createMainWindow: () => Promise<ShellWindow>;
}

/** Offers the tasks of the user's other devices. */
export interface MetadataTraySource {
  list(): readonly MetadataTask[];
  has(token: string): boolean;
  subscribe(listener: () => void): Dispose;
}

/** A new version of the application. */
export interface AvailableUpdate {
  version: string;
  onClick: () => void;
}

interface Deps {
  tray: Pick<Tray, 'create'>;
  /** The icon in PNG format. */
  readIcon: () => Promise<Uint8Array>;
  /** Returns the application's name as users know it. */
  getTitle: () => string;
  t: Translator;
  platform: string;
  identity: {
    isIdentityMode: boolean;
    areDesktopNotificationsEnabled: boolean;
    authorizeDesktopChat: (target: ChatTarget) => LocalIdentityScope;
    captureDesktopIdentityScope: () => LocalIdentityScope | undefined;
    onStatusChanged: (listener: () => void) => Dispose;
  };
  chats: {
    readRecent: (scope: LocalIdentityScope) => DesktopRecentChat[];
    readByIds: (scope: LocalIdentityScope, ids: readonly string[]) => DesktopRecentChat[];
  };
  metadata: MetadataTraySource;
  marks: Pick<TrayNotificationManager, 'init' | 'clearUnseenTasks' | 'dispose' | 'onTrayClick'>;
  bringToFront: (window: ShellWindow, options: { retry: boolean }) => void;
  requestAppQuit: (reason: string) => Promise<void>;
  log: CategoryLogger;
}

const metadataRefreshDelayMs = 250;
const openChatChannel = 'tray:open-chat';

/** The application's icon in the system's tray, with a menu of tasks. */
export class TrayService {
  readonly #deps: Deps;
  readonly #pendingNavigation = new WindowDeliveries();
  readonly #pendingMetadataNavigation = new WindowDeliveries();
  #windowFns: TrayWindowFunctions | undefined;
  #tray: TrayItem | undefined;
  /** Grows whenever something that the menu shows has changed. */
  #menuRevision = 0;
  #pendingChats: readonly string[] = [];
  #recentChatsCache: DesktopRecentChat[] | undefined;
  #metadataRefresh: NodeJS.Timeout | undefined;
  #subscriptions: Dispose[] = [];
  #update: AvailableUpdate | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  get isShown(): boolean {
    return this.#tray !== undefined;
  }

  /** Makes the service ready to open tasks, which clicks on notifications need also without an icon. */
  init(windowFns: TrayWindowFunctions): void {
    const { metadata, identity } = this.#deps;
    this.#windowFns = windowFns;
    this.#subscriptions = [metadata.subscribe(() => this.#onMetadataChanged())];
    if (identity.isIdentityMode) {
      this.#subscriptions.push(identity.onStatusChanged(() => this.#onIdentityChanged()));
    }
  }

  /** Shows the icon, where the desktop has a tray. */
  async createTray(): Promise<void> {
    const { tray, readIcon, getTitle, marks } = this.#deps;
    const icon = await readIcon();
    const content = { title: getTitle(), icon, menu: this.buildBaseTrayMenu() };
    const item = await tray.create(content);
    if (!item) return;
    if (!this.#windowFns) {
      // The application has begun to quit.
      await item.close();
      return;
    }
    this.#tray = item;
    marks.init(item, icon, () => this.#windowFns?.getMainWorkspaceWindow());
    this.#subscriptions.push(
      item.onClicked(() => {
        marks.onTrayClick();
        void this.showOrCreateMainWindow();
      }),
    );
    this.buildMenu();
  }

  async dispose(): Promise<void> {
    disposeAll(this.#subscriptions.splice(0));
    clearTimeout(this.#metadataRefresh);
    this.#metadataRefresh = undefined;
    this.#forget();
    this.#pendingMetadataNavigation.clear();
    this.#deps.marks.dispose();
    this.#windowFns = undefined;
    const tray = this.#tray;
    this.#tray = undefined;
    await tray?.close();
  }

  buildBaseTrayMenu(extra: readonly TrayMenuEntry[] = []): TrayMenuEntry[] {
    const { t, platform, requestAppQuit } = this.#deps;
    const separator = { kind: 'separator' } as const;
    const update = this.#update;
    return [
      ...(update
        ? [
            { label: t('tray.update', { version: update.version }), onClick: update.onClick },
            separator,
          ]
        : []),
      { label: t('tray.showWindow'), onClick: () => void this.showOrCreateMainWindow() },
      { label: t('tray.newChat'), onClick: () => void this.#openNewChat() },
      separator,
      ...(extra.length > 0 ? [...extra, separator] : []),
      ...(platform === 'openharmony'
        ? []
        : [{ label: t('tray.quit'), onClick: () => void requestAppQuit('tray-menu') }]),
    ];
  }

  /** Lists the tasks of the signed-in identity in the menu. */
  buildMenu(): void {
    const { identity, chats, metadata, t, log } = this.#deps;
    if (!this.#tray) return;
    const revision = (this.#menuRevision += 1);
    let entries: TrayMenuEntry[] = [];
    try {
      const scope = identity.captureDesktopIdentityScope();
      if (scope) {
        this.#recentChatsCache ??= chats.readRecent(scope);
        const pending = chats.readByIds(scope, this.#pendingChats);
        const content = { pending, recent: this.#recentChatsCache, metadata: metadata.list() };
        const actions = {
          openChat: (chatId: string) => void this.#openListedChat(chatId),
          openMetadataTask: (token: string) => void this.openMetadataTask(token),
        };
        entries = buildTaskEntries(content, actions, t);
      }
    } catch (error) {
      log.debug('The tray menu lists no tasks', { error: errorMessage(error) });
    }
    if (revision !== this.#menuRevision) return;
    this.#tray.update({ menu: this.buildBaseTrayMenu(entries) });
    this.refreshTitle();
  }

  /** Offers the update in the menu, or no longer. */
  setUpdateAvailable(update: AvailableUpdate | undefined): void {
    if (update?.version === this.#update?.version) return;
    this.#update = update;
    this.buildMenu();
  }

  /** Takes the tasks that wait for the user from a page. */
  updatePendingChats(chatIds: readonly string[]): void {
    this.#pendingChats = chatIds;
    this.buildMenu();
  }

  /** Shows a new text at the icon, such as the number of unread tasks. */
  refreshTitle(): void {
    // On macOS the title stands beside the icon, where the badge of the dock is enough.
    if (this.#deps.platform !== 'darwin') this.#tray?.update({ title: this.#deps.getTitle() });
  }

  refreshMenu(): void {
    this.#recentChatsCache = undefined;
    this.buildMenu();
  }

  /** Sends the page what it was opened for. */
  releaseNavigation(document: Sender, scope: LocalIdentityScope): void {
    this.#pendingNavigation.markReady(document, scope);
    this.#pendingMetadataNavigation.markReady(document, scope);
  }

  async openMetadataTask(token: string): Promise<void> {
    const { metadata } = this.#deps;
    if (!metadata.has(token) || !this.#windowFns) return;
    const window = await this.#openTarget();
    if (!window) return;
    this.#pendingMetadataNavigation.deliver(window, {
      scope: undefined,
      deliver: ({ isClosed, page }) => {
        if (metadata.has(token) && !isClosed) page.send(openChatChannel, { metadataToken: token });
      },
    });
  }

  /** Opens a task of the signed-in identity. Returns false if it is not theirs or no window opens. */
  async openIdentityChat(target: ChatTarget, channel: string = openChatChannel): Promise<boolean> {
    const { authorizeDesktopChat, areDesktopNotificationsEnabled } = this.#deps.identity;
    if (!areDesktopNotificationsEnabled || !this.#windowFns) return false;
    const { chatId, subChatId } = target;
    try {
      const scope = authorizeDesktopChat(target);
      const window = await this.#openTarget(scope);
      if (!window) return false;
      this.#deliverInScope(window, scope, 'Discarded stale desktop navigation', () => {
        const identityScope = authorizeDesktopChat(target);
        assertLocalIdentityScope(identityScope);
        window.page.send(channel, { chatId, ...(subChatId && { subChatId }), identityScope });
      });
      return true;
    } catch (error) {
      this.#deps.log.debug('A task was not opened', { error: errorMessage(error) });
      return false;
    }
  }

  /** The menu outlasts the sign-in, so that somebody whose sign-in has expired gets at least the sign-in page. */
  async #openListedChat(chatId: string): Promise<void> {
    if (!(await this.openIdentityChat({ chatId }))) await this.showOrCreateMainWindow();
  }

  async openIdentityNewChat(): Promise<void> {
    const { identity, log } = this.#deps;
    if (!identity.areDesktopNotificationsEnabled || !this.#windowFns) return;
    const failure = 'Discarded unavailable new-chat action';
    try {
      const scope = identity.captureDesktopIdentityScope();
      if (!scope) return;
      assertLocalIdentityScope(scope);
      const window = await this.#openTarget(scope);
      if (!window) return;
      this.#deliverInScope(window, scope, failure, () =>
        this.#sendHostCommand(window, {
          id: HOST_RENDERER_COMMANDS.CHAT_NEW,
          source: 'tray',
          identityScope: scope,
        }),
      );
    } catch (error) {
      log.debug(failure, { error: errorMessage(error) });
    }
  }

  async showOrCreateMainWindow(): Promise<void> {
    try {
      await this.#openTarget();
    } catch (error) {
      this.#deps.log.warn('Failed to open the window', { error: errorMessage(error) });
    }
  }

  /** Without identities, a window that opens shows a new task anyway. */
  async #openNewChat(): Promise<void> {
    if (this.#deps.identity.isIdentityMode) {
      // Somebody who has not signed in yet gets the sign-in page.
      if (this.#deps.identity.captureDesktopIdentityScope()) await this.openIdentityNewChat();
      else await this.showOrCreateMainWindow();
      return;
    }
    const window = this.#windowFns?.getMainWorkspaceWindow();
    await this.showOrCreateMainWindow();
    if (!window || window.isClosed) return;
    this.#sendHostCommand(window, { id: HOST_RENDERER_COMMANDS.CHAT_NEW, source: 'tray' });
  }

  async #openTarget(scope?: LocalIdentityScope): Promise<ShellWindow | undefined> {
    const known = this.#windowFns?.getMainWorkspaceWindow();
    const window = !known || known.isClosed ? await this.#windowFns?.createMainWindow() : known;
    if (!window) return undefined;
    if (scope) assertLocalIdentityScope(scope);
    this.#deps.bringToFront(window, { retry: true });
    return window;
  }

  #deliverInScope(
    window: ShellWindow,
    scope: LocalIdentityScope,
    failure: string,
    send: () => void,
  ): void {
    this.#pendingNavigation.deliver(window, {
      scope,
      deliver: () => {
        try {
          assertLocalIdentityScope(scope);
          if (!window.isClosed) send();
        } catch (error) {
          this.#deps.log.debug(failure, { error: errorMessage(error) });
        }
      },
    });
  }

  #sendHostCommand(window: ShellWindow, command: HostCommand): void {
    window.page.send('host:command', command);
  }

  #onMetadataChanged(): void {
    this.#menuRevision += 1;
    this.#pendingMetadataNavigation.clear();
    this.#tray?.update({ menu: this.buildBaseTrayMenu() });
    this.#metadataRefresh ??= setTimeout(() => {
      this.#metadataRefresh = undefined;
      this.buildMenu();
    }, metadataRefreshDelayMs).unref();
  }

  #onIdentityChanged(): void {
    this.#forget();
    this.#deps.marks.clearUnseenTasks();
    this.#tray?.update({ menu: this.buildBaseTrayMenu() });
    this.buildMenu();
  }

  #forget(): void {
    this.#menuRevision += 1;
    this.#pendingChats = [];
    this.#recentChatsCache = undefined;
    this.#pendingNavigation.reset();
  }
}
