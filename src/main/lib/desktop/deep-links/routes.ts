import { isIdentityHostScopeCurrent } from '#main/auth/identity/host-scope.ts';
import { isHarmony } from '#main/lib/system/entry-names.ts';
import type { ShellWindow } from '#platform/shell/api.ts';
import type { NavigationTarget, NotificationClick } from '#shared/desktop-api.ts';
import type { AppLaunch } from '#shared/embedded-apps/app-launch.ts';
import { errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { sanitizePrompt } from '#shared/market-bridge/prefill.ts';
import { settingsPageIds } from '#shared/settings-tab-manifest.ts';
import { isEnterpriseShareId } from '#shared/skills/enterprise-share-id.ts';
import { trimText } from '#shared/trim-text.ts';
import type { WindowManager } from '../window-manager.ts';
import { parseAppLaunchParameters } from './app-launch.ts';
import type { PageMessage, PageMessages } from './page-messages.ts';

/** Links to this host bring back the answer of Microsoft's sign-in page. */
export const microsoftSignInHost = 'microsoft-365';

const NOTIFICATION_CLICK_CHANNEL = 'notification:clicked';
const NOTIFICATION_ACTIVATION_DEDUPE_MS = 3000;

const SUPPORTED_SETTINGS_TABS = new Set(settingsPageIds);
const mainViews = new Set(['new-chat', 'connectors', 'skills', 'plugins', 'artifact-space']);
const viewsWithShares = new Set(['skills', 'plugins']);
const embeddedAppIdPattern = /^[a-z0-9]+(?:-[a-z0-9]+)*$/;

/** Issues one-time tokens with which one page may install a skill that the organisation shared. */
interface SkillShareGrants {
  createEnterpriseSkillShareGrant(shareId: string, pageId: number): string;
  revokeEnterpriseSkillShareGrants(pageId: number): void;
}

/** Knows which task a system notification was shown for. */
interface TaskActivations {
  take(id: string): { click: NotificationClick; scope: LocalIdentityScope } | undefined;
}

/** Knows the applications that links can open. */
export interface AppLinks {
  /** Returns the task in which a session of the application runs, if there is one. */
  findTaskId(appId: string, sessionId: string): string | undefined;
  /** Lets the application's own code act on the link. */
  open(launch: AppLaunch): Promise<void>;
}

interface Deps {
  windows: Pick<WindowManager, 'getMainWindow' | 'getMainWorkspaceWindow' | 'createMainWindow'>;
  bringToFront: (window: ShellWindow) => void;
  messages: Pick<PageMessages, 'sendDeeplinkMessage' | 'forget'>;
  platform: string;
  log: CategoryLogger;
}

interface Delivery {
  /** Builds the message for the window that was brought to the front. */
  message?: (window: ShellWindow) => PageMessage | undefined;
  failureMessage: string;
  failureData?: object;
  workspaceOnly?: boolean;
  scope?: LocalIdentityScope;
}

/** Turns links into messages for the main window. Any web page can open a link, so each route validates it. */
export class DeeplinkRoutes {
  /** Set by the area that installs shared skills. */
  shareGrants: SkillShareGrants | undefined;
  /** Set by the area that shows task notifications. */
  taskActivations: TaskActivations | undefined;
  /** Set by the area that runs applications, while somebody is signed in. */
  appLinks: AppLinks | undefined;
  /** Set by the area that signs users in. */
  requestAutoLogin: ((source: string, edition?: string) => Promise<void>) | undefined;
  /** Set by the area that connects accounts. Returns whether the link is the answer that a sign-in waits for. */
  acceptMicrosoftSignIn: ((link: URL) => boolean) | undefined;
  /** Set by the area of the rewards. Resolves to whether the link comes from the referral programme. */
  acceptReferral: ((link: URL) => Promise<boolean>) | undefined;
  readonly #deps: Deps;
  readonly #trackedDeeplinkWindows = new WeakSet<ShellWindow>();
  readonly #recentNotificationActivationUrls = new Set<string>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async route(link: URL): Promise<void> {
    if (link.host === 'referral' && (await this.acceptReferral?.(link))) {
      await this.activateMainWindowForProfileDeeplink();
      return;
    }
    if (mainViews.has(link.host)) {
      const shareId = viewsWithShares.has(link.host) ? link.searchParams.get('shareId') : null;
      return this.#handleDeeplinkMainView(link.host, shareId || undefined);
    }
    switch (link.host) {
      case 'apps':
        return this.#handleAppLink(link);
      case 'connector-browser':
        return this.#handleDeeplinkConnectorBrowser(link);
      case 'settings':
        return this.#handleDeeplinkSettingsNavigation(link);
      case 'embedded-app':
        return this.#handleDeeplinkEmbeddedApp(link);
      case 'feedback':
        return this.#handleDeeplinkFeedback();
      case 'login':
        return this.#handleLoginLink(link);
      case 'mcp':
        return this.#handleConnectorLink(link);
      case 'notification-click':
        return this.#handleNotificationLink(link);
      case microsoftSignInHost:
        if (this.acceptMicrosoftSignIn?.(link)) await this.activateMainWindowForProfileDeeplink();
        return undefined;
      default:
        this.#deps.log.warn('Unsupported deep link', { inputLength: link.href.length });
    }
  }

  /** Opens the task of a clicked notification. Does nothing if its identity is no longer signed in. */
  async deliverNotificationClick(
    uri: string,
    click: NotificationClick,
    scope?: LocalIdentityScope,
  ): Promise<void> {
    if ((scope && !isIdentityHostScopeCurrent(scope)) || this.#isDuplicateActivation(uri)) return;
    const present = {
      hasChatId: Boolean(click.chatId),
      hasSubChatId: Boolean(click.subChatId),
      hasRequestId: Boolean(click.requestId),
      hasBackgroundTaskId: Boolean(click.backgroundTaskId),
      hasSettingsPage: Boolean(click.settingsPage),
    };
    this.#deps.log.info('Processing notification activation deeplink', present);
    const hasTarget = Object.values(present).includes(true);
    await this.#deliver({
      message: () =>
        hasTarget ? { channel: NOTIFICATION_CLICK_CHANNEL, event: click } : undefined,
      failureMessage: 'Failed to activate main window for notification activation',
      workspaceOnly: scope !== undefined,
      scope,
    });
  }

  /** Brings the main window to the front, creating it if necessary. Resolves to undefined on failure. */
  activateMainWindowForProfileDeeplink({ workspaceOnly = false } = {}) {
    const failureMessage = 'Failed to activate main window for deeplink';
    return this.#deliver({ failureMessage, workspaceOnly });
  }

  async #handleDeeplinkConnectorBrowser(link: URL): Promise<void> {
    const event = { enable: link.searchParams.get('enable') === 'true' };
    this.#deps.log.info('Processing deeplink connector-browser', event);
    await this.#deliver({
      message: () => ({ channel: 'deeplink:connector-browser', event }),
      failureMessage: 'Failed to create main window for deeplink connector-browser',
    });
  }

  async #handleDeeplinkSettingsNavigation({ pathname }: URL): Promise<void> {
    const tab = pathname.split('/').find(Boolean) ?? 'preferences';
    if (!SUPPORTED_SETTINGS_TABS.has(tab)) {
      this.#deps.log.warn('Unsupported settings tab in deeplink', { tab, path: pathname });
      return;
    }
    await this.#deliver({
      message: () => navigate({ settingsTab: tab }),
      failureMessage: 'Failed to create main window for settings deeplink',
      failureData: { tab },
    });
  }

  async #handleDeeplinkEmbeddedApp({ pathname }: URL): Promise<void> {
    const route = trimText(decodePath(pathname), /\//);
    if (!embeddedAppIdPattern.test(route)) {
      this.#deps.log.warn('Invalid embedded app deeplink route', { route });
      return;
    }
    await this.#deliver({
      message: () => navigate({ mainView: 'embedded-app', embeddedAppId: route }),
      failureMessage: 'Failed to create main window for embedded-app deeplink',
      failureData: { route },
    });
  }

  /**
   * Opens a conversation of an application, or a new task with it. The page asks before it enables or installs anything.
   */
  async #handleAppLink({ pathname, searchParams }: URL): Promise<void> {
    const { log } = this.#deps;
    let launch: AppLaunch | undefined;
    try {
      if (pathname !== '/open') throw new Error('Unknown path');
      if (searchParams.size > 0) launch = parseAppLaunchParameters(searchParams);
    } catch {
      log.warn('Invalid app deeplink', { path: pathname });
      return;
    }
    const { appLinks } = this;
    const chatId =
      launch?.sessionId !== undefined && appLinks?.findTaskId(launch.appId, launch.sessionId);
    await this.#deliver({
      message: () =>
        chatId
          ? { channel: NOTIFICATION_CLICK_CHANNEL, event: { chatId } }
          : navigate({ mainView: 'office-apps', ...describeAppPage(launch) }),
      failureMessage: 'Failed to create main window for app deeplink',
      workspaceOnly: true,
    });
    if (!launch) return;
    await appLinks?.open(launch).catch((error: unknown) => {
      log.warn('An application failed to open a link', { error: errorMessage(error) });
    });
  }

  /**
   * Proposes a connector, for example `mcp/add?name=crm&config={"url":"https://…"}`. The configuration may be encoded
   * as Base64. The page asks before it adds anything.
   */
  async #handleConnectorLink({ pathname, searchParams }: URL): Promise<void> {
    const name = searchParams.get('name')?.trim();
    const config = searchParams.get('config') ?? '';
    // A query turns the "+" of Base64 into a space.
    const decoded = Buffer.from(config.replaceAll(' ', '+'), 'base64').toString();
    const entry = parseJson(config) ?? parseJson(decoded);
    if (pathname !== '/add' || !name || !isRecord(entry)) {
      this.#deps.log.warn('Invalid connector deeplink', { path: pathname });
      return;
    }
    await this.#deliver({
      message: () => ({ channel: 'deeplink:mcp-add', event: { name, entry } }),
      failureMessage: 'Failed to create main window for connector deeplink',
      workspaceOnly: true,
    });
  }

  async #handleDeeplinkMainView(mainView: string, shareId: string | undefined): Promise<void> {
    const { windows, log } = this.#deps;
    await this.#deliver({
      message: ({ page }) => {
        if (!shareId) return navigate({ mainView });
        if (mainView !== 'skills' || !isEnterpriseShareId(shareId)) {
          return navigate({ mainView, shareId });
        }
        const token = this.shareGrants?.createEnterpriseSkillShareGrant(shareId, page.id);
        log.info('Processing deeplink skills with enterprise shareId', { shareId });
        return navigate({ mainView, shareId, enterpriseInstallToken: token });
      },
      failureMessage: windows.getMainWindow()
        ? 'Failed to authorize main-view deeplink'
        : 'Failed to create main window for main-view deeplink',
      failureData: { mainView },
    });
  }

  async #handleDeeplinkFeedback(): Promise<void> {
    await this.#deliver({
      message: () => navigate({ feedback: true }),
      failureMessage: 'Failed to create main window for feedback deeplink',
    });
  }

  async #handleLoginLink({ searchParams }: URL): Promise<void> {
    await this.activateMainWindowForProfileDeeplink();
    const edition = searchParams.get('edition') ?? undefined;
    await this.requestAutoLogin?.(searchParams.get('source') ?? 'unknown', edition);
  }

  #handleNotificationLink({ href, searchParams }: URL): Promise<void> {
    const read = (name: string): string | undefined => searchParams.get(name) ?? undefined;
    const taskActivationId = read('taskActivationId');
    if (taskActivationId === undefined) {
      const click = {
        chatId: read('chatId'),
        subChatId: read('subChatId'),
        requestId: read('requestId'),
      };
      return this.deliverNotificationClick(href, click);
    }
    // An id from before a restart is unknown; the click then only brings the window forward.
    const activation = this.taskActivations?.take(taskActivationId);
    return this.deliverNotificationClick(href, activation?.click ?? {}, activation?.scope);
  }

  /** HarmonyOS reports one click on a notification more than once. */
  #isDuplicateActivation(uri: string): boolean {
    if (!isHarmony(this.#deps.platform)) return false;
    const recent = this.#recentNotificationActivationUrls;
    if (recent.has(uri)) {
      this.#deps.log.info('Skipping duplicate notification activation deeplink');
      return true;
    }
    recent.add(uri);
    setTimeout(() => recent.delete(uri), NOTIFICATION_ACTIVATION_DEDUPE_MS).unref();
    return false;
  }

  async #deliver(delivery: Delivery): Promise<ShellWindow | undefined> {
    const { windows, bringToFront, messages, log } = this.#deps;
    try {
      const open = delivery.workspaceOnly
        ? windows.getMainWorkspaceWindow()
        : windows.getMainWindow();
      const window = open ?? (await windows.createMainWindow());
      this.#trackDeeplinkWindow(window);
      bringToFront(window);
      const message = delivery.message?.(window);
      if (message) messages.sendDeeplinkMessage(window, message, delivery.scope);
      return window;
    } catch (error) {
      log.error(delivery.failureMessage, { ...delivery.failureData, error: errorMessage(error) });
      return undefined;
    }
  }

  #trackDeeplinkWindow(window: ShellWindow): void {
    if (this.#trackedDeeplinkWindows.has(window)) return;
    this.#trackedDeeplinkWindows.add(window);
    window.onClosed(() => {
      this.shareGrants?.revokeEnterpriseSkillShareGrants(window.page.id);
      this.#deps.messages.forget(window);
      this.#deps.log.debug('Cleaned up deeplink state for closed window', { windowId: window.id });
    });
  }
}

function describeAppPage(
  launch: AppLaunch | undefined,
): { tab: string } | { id: string; use: string } {
  if (!launch) return { tab: 'installed' };
  const { appId, prompt = '' } = launch;
  return { id: appId, use: sanitizePrompt(prompt) };
}

function navigate(event: NavigationTarget): PageMessage {
  return { channel: 'devizovev-connector:navigate', event };
}

/** Returns a malformed path unchanged; its "%" then fails validation. */
function decodePath(pathname: string): string {
  try {
    return decodeURIComponent(pathname);
  } catch {
    return pathname;
  }
}
