import { randomUUID } from 'node:crypto';
import { t } from '#main/lib/desktop/language.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { followInAppBrowser } from '#main/lib/in-app-browser/start.ts';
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
}

interface Launch extends WebAppLaunch {
  readonly run: <Result>(work: () => Result) => Result;
  /** The user is asked once for each launch. */
  agreement?: Promise<boolean>;
}

/** A page of the in-app browser that has not loaded anything yet. */
interface NewPage {
  readonly tab: {
    readonly windowId: number;
    readonly url: string;
    readonly pendingUrl: string | null;
    /** Whether the user sees the page. */
    readonly presented: boolean;
  };
  readonly guest: Pick<Guest, 'addBridge'>;
  readonly isCurrent: () => boolean;
}

const maxLaunches = 50;

/** Lets the web applications that the user has opened ask the open platform who the user is. */
export class WebAppLaunches {
  readonly #deps: Deps;
  readonly #launches = new Map<string, Launch>();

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
  }

  /** Gives the page of an opened application the function `nuvikwork.getAuthorizationCode`. Other pages do not see it. */
  async serve({ tab, guest, isCurrent }: NewPage): Promise<void> {
    const address = tab.pendingUrl ?? tab.url;
    const find = (id: string) => this.#launches.get(id);
    const launch = Array.from(this.#launches.values()).findLast(
      ({ launchId }) =>
        captureOpenPlatformWebSdkSource(find, launchId, String(tab.windowId), address) !==
        undefined,
    );
    if (!launch) return;
    const { launchId, windowId, url } = launch;
    const source = captureOpenPlatformWebSdkSource(find, launchId, windowId, url)!;
    const [document] = new URL(url).href.split('#', 1);
    await guest.addBridge({
      script: `(shell) => {
        if (location.href.split('#', 1)[0] !== ${JSON.stringify(document)}) return;
        const getAuthorizationCode = () => shell.invoke('authorization-code');
        window.nuvikwork = Object.freeze({ getAuthorizationCode });
      }`,
      answer: async (_channel, _args, { address: caller }) => {
        const assertAllowed = (): void => {
          source.assertCurrent();
          if (source.matchesDocument(caller) && isCurrent()) return;
          throw new Error('The page may not ask for authorization codes');
        };
        assertAllowed();
        if (!launch.agreement && !tab.presented) throw new Error('Nobody sees the page');
        launch.agreement ??= this.#deps.confirm(tab.windowId, source.name);
        if (!(await launch.agreement)) throw new Error('The user does not want to sign in');
        assertAllowed();
        return launch.run(() => this.#fetchCode(launch, isCurrent));
      },
    });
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

let launches: WebAppLaunches | undefined;

export function getWebAppLaunches(): WebAppLaunches {
  if (launches) return launches;
  const started = new WebAppLaunches({ codes: getOpenPlatform().codes, confirm: confirmSignIn });
  followInAppBrowser(({ onGuestMounted }) =>
    onGuestMounted((page) => {
      started.serve(page).catch((error: unknown) => {
        const log = createCategoryLogger('Apps');
        log.warn('Failed to prepare a web application', { error: errorMessage(error) });
      });
    }),
  );
  launches = started;
  return started;
}

async function confirmSignIn(windowId: number, name: string): Promise<boolean> {
  const { dialogs, windows } = getShell();
  const answer = await dialogs.message(windows.all().find(({ id }) => id === windowId) ?? null, {
    kind: 'question',
    text: t('nkapps.signIn', { name }),
    detail: t('nkapps.signIn.text'),
    buttons: [t('nkapps.signIn.action'), t('common.cancel')],
  });
  return answer === 0;
}
