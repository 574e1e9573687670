import { sha256Hex } from '#main/lib/system/digest.ts';
import { type BrowserTab, browserTypes } from '#shared/app-connectors/browser-relay.ts';
import { isRecord } from '#shared/json.ts';
import type { BrowserClient } from './browser-client.ts';

const fileTarget = /^file-sha256-[0-9a-f]{64}$/;

/** Tests whether a tab may be given to a task. The browser's own pages may not. */
export function isHandoffAllowedUrl(url: string): boolean {
  return browserTabReadTarget(url) !== undefined;
}

/** Returns the origin of a web page, or a text that stands for a local file without naming it. */
export function browserTabReadTarget(url: string): string | undefined {
  if (!URL.canParse(url)) return undefined;
  const { protocol, origin, pathname, host } = new URL(url);
  if (protocol === 'file:') return `file-sha256-${sha256Hex(`file://${host}${pathname}`)}`;
  return protocol === 'http:' || protocol === 'https:' ? origin : undefined;
}

export function isFileReadTarget(target: string): boolean {
  return fileTarget.test(target);
}

/** Returns undefined for a tab that lacks an id or may not be handed off. */
export function normalizeBrowserTabSummary(
  tab: unknown,
  client: Pick<BrowserClient, 'id' | 'displayName' | 'browserType'>,
): BrowserTab | undefined {
  if (!isRecord(tab)) return undefined;
  const { tabId, title, url, status, windowId, metadata, browserDisplayName, browserType } = tab;
  if (!isInteger(tabId) || typeof url !== 'string' || !isHandoffAllowedUrl(url)) return undefined;
  const hasName = typeof browserDisplayName === 'string' && browserDisplayName.trim() !== '';
  return {
    tabId,
    title: (typeof title === 'string' && title) || 'Untitled',
    url,
    active: tab.active === true,
    browserClientId: client.id,
    browserDisplayName: hasName ? browserDisplayName : client.displayName,
    browserType: browserTypes.find((known) => known === browserType) ?? client.browserType,
    ...((status === 'loading' || status === 'complete') && { status }),
    ...(isInteger(windowId) && { windowId }),
    ...(isRecord(metadata) && { metadata }),
  };
}

function isInteger(value: unknown): value is number {
  return Number.isInteger(value);
}
