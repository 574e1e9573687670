import { randomUUID } from 'node:crypto';
import { askInDialog } from '#main/lib/desktop/ask-in-dialog.ts';
import { t } from '#main/lib/desktop/language.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { followInAppBrowser, getInAppBrowser } from '#main/lib/in-app-browser/start.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { Guest } from '#platform/shell/guests/api.ts';
import type { WebAppRegistration } from '#shared/apps/open-platform.ts';
import { errorMessage } from '#shared/errors.ts';
import { captureHostIdentityLease, runWithHostIdentityLease } from '../identity/host-identity.ts';
import {
  type AuthorizationCodes,
  captureOpenPlatformWebSdkSource,
  type WebAppLaunch,
} from './authorization-codes.ts';
import { getOpenPlatform } from './open-platform.ts';

interface Deps {
  readonly codes: Pick<
    AuthorizationCodes,
    'registerStandardAppHttpDocument' | 'handle' | 'abortAuthorizationRequests'
  >;
  /** Asks the user whether the application may learn who they are. */
  readonly confirm: (windowId: number, name: string) => Promise<boolean>;
  readonly listOpenPages: () => readonly OpenPage[];
}

interface Launch extends WebAppLaunch {
  readonly run: <Result>(work: () => Result) => Result;
  /** The user is asked once for each launch. */
  agreement?: Promise<boolean>;
}

/** A page of the in-app browser. */
interface OpenPage {
  readonly tab: {
    readonly windowId: number;
    readonly url: string;
    readonly pendingUrl: string | null;
    /** Whether the user sees the page. */
    readonly presented: boolean;
  };
  readonly guest: Pick<Guest, 'addBridge' | 'isInUse' | 'reload'>;
  readonly isCurrent: () => boolean;
}

const maxLaunches = 50;

/** Lets the web applications that the user has opened ask the open platform who the user is. */
export class WebAppLaunches {
  readonly #deps: Deps;
  readonly #launches = new Map<string, Launch>();
  readonly #served = new WeakSet<OpenPage['guest']>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Remembers that the user has opened an application in a window. Call it before its page opens. */
  add(windowId: number, origin: string, { appId, name, url }: WebAppRegistration): void {
    const lease = captureHostIdentityLease();
    const launchId = randomUUID();
    const [oldest] = this.#launches.keys();
    if (this.#launches.size === maxLaunches) this.#launches.delete(oldest!);
    this.#launches.set(launchId, {
      launchId,
      windowId: String(windowId),
      url,
      target: { appId, origin, name },
      assertCurrent: lease.assertCurrent,
      run: (work) => runWithHostIdentityLease(lease, work),
    });
    for (const page of this.#deps.listOpenPages()) this.#renew(page).catch(report);
  }

  /** Forgets an application that the user has removed. Its open pages get no more codes. */
  forget(appId: string, origin: string): void {
    for (const [launchId, { target }] of this.#launches) {
      if (target.appId === appId && target.origin === origin) this.#launches.delete(launchId);
    }
  }

  /** Serves a page that stood there before the user opened the application, such as one from an earlier run. */
  async #renew(page: OpenPage): Promise<void> {
    if ((await this.serve(page)) && !page.guest.isInUse) await page.guest.reload();
  }

  /** Returns the latest launch that the page at this address may belong to. */
  #find(windowId: number, address: string) {
    const find = (id: string) => this.#launches.get(id);
    for (const launch of Array.from(this.#launches.values()).reverse()) {
      const { launchId } = launch;
      const source = captureOpenPlatformWebSdkSource(find, launchId, String(windowId), address);
      if (source) return { launch, source };
    }
    return undefined;
  }

  /**
   * Gives the page of an opened application the function `nuvikwork.getAuthorizationCode`. Other pages do not see it.
   * Call it before the page loads. Returns whether the guest gets the function with its next document.
   */
  async serve({ tab, guest, isCurrent }: OpenPage): Promise<boolean> {
    const { windowId, url, pendingUrl } = tab;
    const opened = this.#find(windowId, pendingUrl ?? url);
    if (!opened || this.#served.has(guest)) return false;
    this.#served.add(guest);
    const [document] = new URL(opened.launch.url).href.split('#', 1);
    await guest.addBridge({
      script: `(shell) => {
        if (location.href.split('#', 1)[0] !== ${JSON.stringify(document)}) return;
        const getAuthorizationCode = () => shell.invoke('authorization-code');
        window.nuvikwork = Object.freeze({ getAuthorizationCode });
      }`,
      answer: async (_channel, _args, { address: caller }) => {
        // The user may have opened the application again since, and is asked again then.
        const found = this.#find(windowId, caller);
        if (!found) throw new Error('The page may not ask for authorization codes');
        const { launch, source } = found;
        const assertAllowed = (): void => {
          source.assertCurrent();
          if (!isCurrent()) throw new Error('The page has gone');
        };
        assertAllowed();
        if (!launch.agreement && !tab.presented) throw new Error('Nobody sees the page');
        launch.agreement ??= this.#deps.confirm(windowId, source.name);
        if (!(await launch.agreement)) throw new Error('The user does not want to sign in');
        assertAllowed();
        return launch.run(() => this.#fetchCode(launch, isCurrent));
      },
    });
    return true;
  }

  async #fetchCode({ windowId, target }: Launch, isCurrent: () => boolean): Promise<string> {
    const { codes } = this.#deps;
    const documentId = randomUUID();
    const release = (): void => codes.abortAuthorizationRequests(windowId, documentId);
    codes.registerStandardAppHttpDocument({
      documentId,
      senderId: windowId,
      isCurrent,
      release,
      target,
    });
    try {
      const request = { kind: 'authorization-code', requestId: documentId } as const;
      const result = await codes.handle(windowId, documentId, request);
      if (typeof result === 'object' && result.ok) return result.code;
      throw new Error('The platform has issued no code');
    } finally {
      release();
    }
  }
}

function report(error: unknown): void {
  const log = createCategoryLogger('Apps');
  log.warn('Failed to prepare a web application', { error: errorMessage(error) });
}

let launches: WebAppLaunches | undefined;

export function getWebAppLaunches(): WebAppLaunches {
  if (launches) return launches;
  const started = new WebAppLaunches({
    codes: getOpenPlatform().codes,
    confirm: confirmSignIn,
    listOpenPages,
  });
  followInAppBrowser(({ onGuestMounted }) =>
    onGuestMounted((page) => void started.serve(page).catch(report)),
  );
  launches = started;
  return started;
}

function listOpenPages(): OpenPage[] {
  const { tabs } = getInAppBrowser();
  return tabs.all().flatMap((tab) => {
    const guest = tabs.guestOf(tab);
    const isCurrent = (): boolean => tabs.get(tab.tabId) === tab && tabs.guestOf(tab) === guest;
    return guest ? [{ tab, guest, isCurrent }] : [];
  });
}

function confirmSignIn(windowId: number, name: string): Promise<boolean> {
  return askInDialog({
    title: t('nkapps.signIn', { name }),
    text: t('nkapps.signIn.text'),
    action: t('nkapps.signIn.action'),
    window: getShell()
      .windows.all()
      .find(({ id }) => id === windowId),
  });
}
