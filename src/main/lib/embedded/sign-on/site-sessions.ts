import { getShell } from '#main/lib/desktop/shell.ts';
import { getInAppBrowser, getSiteCredentials } from '#main/lib/in-app-browser/start.ts';
import type { SiteSession } from './types.ts';

/**
 * Returns the storage in which the in-app browser and business pages show sites to the active identity. Call it before
 * the guest is created, so that its first request is signed in.
 */
export async function acquireSiteSession(): Promise<SiteSession> {
  const { identity, sites } = getInAppBrowser();
  const { partition, identityKey } = identity.profile;
  const generation = identity.getInAppBrowserIdentityGeneration();
  const session = await getShell().guests.session(partition);
  await sites.prepareSession(session, partition);
  const release = getSiteCredentials().use(session, identityKey);
  return {
    partition,
    session,
    get isCurrent() {
      return identity.getInAppBrowserIdentityGeneration() === generation;
    },
    release,
  };
}

/** Returns whether guests open the URL with a credential of the signed-in user, so that it needs no ticket. */
export function canUseBrowserSessionAuthForUrl(url: string): boolean {
  return getSiteCredentials().covers(url);
}
