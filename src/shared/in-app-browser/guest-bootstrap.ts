import * as z from 'zod';
import { isRecord, parseJson } from '#shared/json.ts';
import { getInAppBrowserSessionRef, type InAppBrowserSessionRef } from './session-ref.ts';

/** The blank page that a new guest shows first. Its fragment says which tab the guest belongs to. */
export const IN_APP_BROWSER_GUEST_BOOTSTRAP_URL = 'about:blank';

const prefix = `${IN_APP_BROWSER_GUEST_BOOTSTRAP_URL}#nuvikwork-browser=`;
const maxIdLength = 200;

const bootstrapSchema = z.looseObject({
  tabId: z.string().min(1).max(maxIdLength),
  guestGeneration: z.int().min(1),
  identityGeneration: z.int().min(1),
  subChatId: z.string().max(maxIdLength).optional(),
});

export type GuestBootstrap = InAppBrowserSessionRef & {
  tabId: string;
  guestGeneration: number;
  identityGeneration: number;
};

export function createInAppBrowserGuestBootstrapUrl(record: GuestBootstrap): string {
  return prefix + encodeURIComponent(JSON.stringify(record));
}

/** Returns undefined for any address that is not a valid bootstrap address. Never throws. */
export function parseInAppBrowserGuestBootstrapUrl(address: string): GuestBootstrap | undefined {
  if (!address.startsWith(prefix)) return undefined;
  try {
    const record = parseJson(decodeURIComponent(address.slice(prefix.length)));
    // A draft is named only inside `cloudSource`.
    if (!isRecord(record) || 'draftId' in record) return undefined;
    const { tabId, guestGeneration, identityGeneration } = bootstrapSchema.parse(record);
    const session = getInAppBrowserSessionRef(record);
    return { ...session, tabId, guestGeneration, identityGeneration };
  } catch {
    return undefined;
  }
}

export function isGuestBootstrapUrl(address: string): boolean {
  return parseInAppBrowserGuestBootstrapUrl(address) !== undefined;
}
