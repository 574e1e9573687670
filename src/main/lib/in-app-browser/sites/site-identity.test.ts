import { silentLogger } from '#shared/logger.ts';
import { testIdentityScope } from '#test/identity.ts';
import { expect, test } from 'vitest';
import { FakeAccounts } from '../test/test-browser.ts';
import { FakeGuests } from '../test/fake-guests.ts';
import { anonymousProfile, SiteIdentity } from './site-identity.ts';
import { SiteSessions } from './site-sessions.ts';

function createIdentity() {
  const accounts = new FakeAccounts();
  const identity = new SiteIdentity({ getAuthManager: () => accounts.manager });
  const { profile } = identity;
  return { accounts, identity, profile, generation: identity.getInAppBrowserIdentityGeneration() };
}

test.each(['credential-refresh', 'profile-update'] as const)(
  '%s keeps the site identity',
  (reason) => {
    const { accounts, identity, profile, generation } = createIdentity();
    accounts.announce(reason);
    expect(identity.profile).toEqual(profile);
    expect(identity.getInAppBrowserIdentityGeneration()).toBe(generation);
  },
);

test('signing out ends the site identity, and signing in again restores its storage', () => {
  const { accounts, identity, profile, generation } = createIdentity();
  accounts.scope = undefined;
  accounts.announce('logout');
  expect(identity.profile).toBe(anonymousProfile);
  expect(identity.getInAppBrowserIdentityGeneration()).toBe(generation + 1);
  // Nothing announces that a verification has ended.
  accounts.scope = testIdentityScope();
  expect(identity.profile).toEqual(profile);
  expect(identity.getInAppBrowserIdentityGeneration()).toBe(generation + 2);
});

test('a website session that is being restored keeps its storage', () => {
  const { accounts, identity, profile, generation } = createIdentity();
  accounts.isRecovering = true;
  accounts.scope = undefined;
  accounts.announce('expired');
  expect(identity.profile).toEqual(profile);
  accounts.isRecovering = false;
  expect(identity.profile).toBe(anonymousProfile);
  expect(identity.getInAppBrowserIdentityGeneration()).toBe(generation + 1);
});

test('a partition is prepared once, also if its proxy fails', async () => {
  const prepared: string[] = [];
  const sites = new SiteSessions({
    registerChromiumProxyPartition: async (partition) => {
      prepared.push(partition);
      throw new Error('No proxy');
    },
    mayUse: () => false,
    installDownloadHook: () => {},
    log: silentLogger,
  });
  const session = await new FakeGuests().session();
  const prepare = () => sites.prepareSession(session, 'persist:a');
  await Promise.all([prepare(), prepare()]);
  await prepare();
  expect(prepared).toEqual(['persist:a']);
});
