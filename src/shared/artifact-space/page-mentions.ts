import { isSafeArtifactLinkUrl } from '#shared/messages/safe-link.ts';
import { FELTO_DESKTOP_LOGIN_ORIGINS, tambloOrigins } from '#shared/profile/origins.ts';

export interface PageMentionTarget {
  href: string;
  appId: string;
}

export interface PageMentionMetadata {
  title: string;
  resourceType: string;
  iconUrl?: string;
}

/** The back end can describe the pages of these applications. No other address is sent to it. */
const appIdsByOrigin = new Map<string, string>([
  [tambloOrigins.docs, 'tamblo'],
  [FELTO_DESKTOP_LOGIN_ORIGINS.production, 'felto'],
  [FELTO_DESKTOP_LOGIN_ORIGINS.test, 'felto'],
]);

/** Returns the target for the address of an application's page, or undefined for any other address. */
export function findPageMentionTarget(href: string): PageMentionTarget | undefined {
  const appId = isSafeArtifactLinkUrl(href) && appIdsByOrigin.get(new URL(href).origin);
  return appId ? { href, appId } : undefined;
}
