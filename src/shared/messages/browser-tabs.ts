import * as z from 'zod/mini';
import { decodePercent, findMentionTokens } from './mention-tokens.ts';

/** The part of a user message that says which tabs of the user's browser the agent may work in. */
export const BROWSER_TAB_SELECTION_PART = 'browser-tab-selection';
export const MAX_BROWSER_TABS = 20;

const tabIdSchema = z.int().check(z.nonnegative());

const selectedTabSchema = z.object({
  /** Identifies one of the connected browsers. */
  browserClientId: z.string().check(z.minLength(1)),
  tabId: tabIdSchema,
  title: z.string(),
  /** The origin that the user saw, or the read target of a local file. */
  origin: z.optional(z.string()),
  localFile: z.optional(z.boolean()),
});

export const browserTabSelectionPartSchema = z.object({
  type: z.literal(BROWSER_TAB_SELECTION_PART),
  data: z.array(selectedTabSchema).check(z.maxLength(MAX_BROWSER_TABS)),
});

export type SelectedBrowserTab = z.infer<typeof selectedTabSchema>;

export interface BrowserToolTarget {
  tabId: number;
  expectedBrowserClientId?: string;
  /** The page must still have this origin when it is read. */
  expectedOrigin?: string;
}

const fileReadTarget = /^file-sha256-[0-9a-f]{64}$/i;
const pageReadingTools = ['get_page_text', 'find', 'read_page'];

/** Returns the tabs that the user selected. An oversized selection yields none, because its intent is unclear. */
export function selectedTabsFromMessageParts(
  parts: readonly { type: string; data?: unknown }[],
): SelectedBrowserTab[] {
  const selection = parts.find(({ type, data }) => type === BROWSER_TAB_SELECTION_PART && data);
  if (!Array.isArray(selection?.data) || selection.data.length > MAX_BROWSER_TABS) return [];
  return selection.data.flatMap((tab) => selectedTabSchema.safeParse(tab).data ?? []);
}

/**
 * Binds a browser tool's target to the selected tab's browser and, for reading tools, to its origin. The agent
 * sees the message of any error.
 */
export function bindSelectedBrowserTab(
  selectedTabs: readonly SelectedBrowserTab[],
  target: BrowserToolTarget,
  toolName: string,
): BrowserToolTarget {
  const candidates = selectedTabs.filter(({ tabId }) => tabId === target.tabId);
  if (candidates.length === 0) return target;
  const expectedBrowserClientId =
    target.expectedBrowserClientId ??
    (candidates.length === 1 ? candidates[0]!.browserClientId : undefined);
  const tab = candidates.find(({ browserClientId }) => browserClientId === expectedBrowserClientId);
  if (!tab) throw new Error('Choose the browser identified in the selected tab reference.');
  if (!pageReadingTools.includes(toolName)) return { ...target, expectedBrowserClientId };
  const { origin, localFile } = tab;
  const isVerified =
    origin !== undefined &&
    (localFile ? fileReadTarget.test(origin) : origin === siteOrigin(origin));
  if (!isVerified) throw new Error('Reselect the page to verify its site.');
  return { ...target, expectedBrowserClientId, expectedOrigin: origin };
}

/** Returns the tabs that a text mentions, each once, with its latest known origin. */
export function parseBrowserTabMentions(text: string): SelectedBrowserTab[] {
  const tabs = new Map<string, SelectedBrowserTab>();
  for (const { kind, body } of findMentionTokens(text)) {
    const [, browserClientId, digits, label = ''] = /^([^:]+):(\d+):(.*)$/s.exec(body) ?? [];
    if (kind !== 'browser-tab' || !browserClientId || !digits) continue;
    const tabId = Number(digits);
    if (!tabIdSchema.safeParse(tabId).success) continue;
    const tab = { browserClientId, tabId, ...decodeBrowserTabLabel(label, `Tab ${tabId}`) };
    const key = `${browserClientId}:${tabId}`;
    const known = tabs.get(key);
    const hasChanged = tab.origin !== known?.origin || tab.localFile !== known?.localFile;
    if (!known || (hasChanged && (tab.origin ?? tab.localFile) !== undefined)) tabs.set(key, tab);
  }
  return [...tabs.values()];
}

/** Encodes the last field of a "browser-tab" token. */
export function encodeBrowserTabLabel({
  title,
  origin,
  localFile,
}: Pick<SelectedBrowserTab, 'title' | 'origin' | 'localFile'>): string {
  const encodedTitle = encodeURIComponent(title);
  if (origin) return `@${encodeURIComponent(origin)}:${encodedTitle}`;
  return localFile ? `@file:${encodedTitle}` : encodedTitle;
}

/** Decodes the last field of a "browser-tab" token: a title, optionally preceded by an origin. */
export function decodeBrowserTabLabel(
  label: string,
  fallbackTitle: string,
): Pick<SelectedBrowserTab, 'title' | 'origin' | 'localFile'> {
  const [, field, rest] =
    /^@(https?%3A%2F%2F[^:]*|file-sha256-[0-9a-f]{64}):(.*)$/is.exec(label) ?? [];
  const isFile = label.startsWith('@file:') || fileReadTarget.test(field ?? '');
  const rawTitle = rest ?? (label.startsWith('@file:') ? label.slice('@file:'.length) : label);
  const address = field === undefined ? undefined : decodePercent(field);
  const isReadable = field === undefined || address !== undefined;
  const title = isReadable ? (decodePercent(rawTitle) ?? rawTitle) : rawTitle;
  const origin = address !== undefined && (isFile ? address : siteOrigin(address));
  return {
    title: title || fallbackTitle,
    ...(origin && { origin }),
    ...(isFile && { localFile: true }),
  };
}

function siteOrigin(address: string): string | undefined {
  if (!URL.canParse(address)) return undefined;
  const { protocol, origin } = new URL(address);
  return /^https?:$/.test(protocol) ? origin : undefined;
}
