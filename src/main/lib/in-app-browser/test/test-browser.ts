import { realpath } from 'node:fs/promises';
import path from 'node:path';
import type { Page } from '#platform/shell/api.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type { AuthContextChange } from '#shared/auth-events.ts';
import type { InAppBrowserEvent } from '#shared/in-app-browser/records.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { silentLogger } from '#shared/logger.ts';
import { installTestIdentity, testIdentityScope } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { expect, onTestFinished } from 'vitest';
import type { FollowedLink } from '../guests/external-links.ts';
import { createInAppBrowser, type InAppBrowserDeps } from '../in-app-browser.ts';
import { openAddress } from '../browser-operations.ts';
import { type SiteAuthManager, SiteIdentity } from '../sites/site-identity.ts';
import type { BrowserWindow } from '../tabs/tab-record.ts';
import { FakeGuests } from './fake-guests.ts';

/** An account of which the test says who is signed in. */
export class FakeAccounts {
  readonly changed = new Emitter<AuthContextChange>();
  scope: LocalIdentityScope | undefined = testIdentityScope();
  isRecovering = false;
  #signOut = installTestIdentity();

  constructor() {
    onTestFinished(() => this.#signOut());
  }

  get manager(): SiteAuthManager {
    const accountId = (): string | null => this.scope?.identityKey ?? null;
    const launchContext = () => (this.scope ? ({ accountId: accountId() } as never) : null);
    return (this.#manager ??= {
      getAuthRuntimeLaunchContextSnapshot: launchContext,
      getCalibratedOrInheritedAccountId: accountId,
      getLocalIdentityStatus: () =>
        this.scope
          ? { state: 'active', scope: this.scope, validUntil: null }
          : { state: 'signed_out', validUntil: null },
      getAuthSessionGeneration: () => 1,
      hasWebIdentitySession: () => this.isRecovering,
      getWebIdentityRecoveryStatus: () => (this.isRecovering ? 'restoring' : null),
      isBusinessCredentialBlocked: () => false,
      onAuthContextChanged: this.changed.on,
    });
  }
  #manager: SiteAuthManager | undefined;

  signIn(name: string): void {
    this.#signOut();
    this.#signOut = installTestIdentity(name);
    this.scope = testIdentityScope(name);
    this.announce('identity-switch');
  }

  announce(reason: AuthContextChange['reason']): void {
    this.changed.emit({ reason, sessionGeneration: 1, identityVersion: 1 });
  }
}

export function fakeWindow(id: number, role = 'workspace'): BrowserWindow & { isClosed: boolean } {
  return { id, role, isClosed: false, page: { id } as Page };
}

/** Creates the browser with guests that are not real. Passing `directory` continues an earlier run. */
export function createTestBrowser(
  options: Partial<InAppBrowserDeps> & { directory?: string } = {},
) {
  const { directory = temporaryDirectory(), ...deps } = options;
  const accounts = new FakeAccounts();
  const guests = new FakeGuests();
  const window = fakeWindow(1);
  const windows = [window, fakeWindow(2)];
  const links: FollowedLink[] = [];
  const events: InAppBrowserEvent[] = [];
  const identity = new SiteIdentity({ getAuthManager: () => accounts.manager });
  const browser = createInAppBrowser({
    guests,
    identity,
    links: { follow: async (link) => void links.push(link) },
    findWindow: (id) => windows.find((candidate) => candidate.id === id),
    hasConversation: () => true,
    authorizeFile: (_subChatId, file) => realpath(file),
    resolveLink: async (url) => url,
    maySiteUse: () => false,
    registerChromiumProxyPartition: async () => {},
    getRestoreFilePath: () => path.join(directory, 'tabs.json'),
    downloadsDirectory: path.join(directory, 'Downloads'),
    log: silentLogger,
    ...deps,
  });
  identity.onAdvanced(() => browser.sessions.releaseInAppBrowserTabsForIdentityChange());
  browser.events.subscribe((event) => void events.push(event));
  const file = path.join(directory, 'tabs.json');
  return { browser, guests, accounts, window, windows, links, events, directory, file };
}

export type TestBrowser = ReturnType<typeof createTestBrowser>;

export const session = { subChatId: 'chat-1' };
export const site = 'https://site.example/';

export async function openTab({ browser, window }: TestBrowser, url?: string, of = session) {
  const result = await openAddress(browser, { ...of, url }, window);
  if (!result.ok) throw new Error(result.message);
  return result.tabId;
}

/** Opens the address and shows it, as a page does. */
export async function showTab(world: TestBrowser, url: string) {
  const tabId = await openTab(world, url);
  const mounted = await world.browser.mounting.mount({ ...session, tabId }, world.window);
  expect(mounted).toMatchObject({ ok: true });
  return { tabId, tab: world.browser.tabs.get(tabId)!, guest: world.guests.of(tabId) };
}
