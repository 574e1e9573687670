import { normalizeInAppBrowserUrl } from '#shared/in-app-browser/browser-url.ts';

/** What the owner of embedded content decides about the page that it drives. */
export interface ManagedPagePolicy {
  /** True if the owner saves the page's downloads itself. */
  handlesDownloads: boolean;
  canNavigate: (url: string) => boolean;
  /** Returns the address to show, or undefined if it must stay private, because it carries a ticket for example. */
  toPublicUrl: (url: string) => string | undefined;
}

export interface ManagedLocation {
  url?: string;
  displayOrigin: string | null;
}

export interface ManagedPageState {
  readonly policy: ManagedPagePolicy;
  /** The address to load next. */
  pending?: string;
  /** The public address of the last load that failed. */
  failedUrl?: string;
  hasNavigated: boolean;
  committedDisplayOrigin: string | null;
  /** A reload in progress, with the location before it. */
  reload?: { previous: ManagedLocation };
}

export function createManagedPageState(policy: ManagedPagePolicy): ManagedPageState {
  return { policy, hasNavigated: false, committedDisplayOrigin: null };
}

export function canNavigateManagedPage(state: ManagedPageState, url: string): boolean {
  return normalizeInAppBrowserUrl(url) !== undefined && state.policy.canNavigate(url);
}

export function projectManagedLocation(state: ManagedPageState, url: string): ManagedLocation {
  const publicUrl = state.policy.toPublicUrl(url);
  const shown = publicUrl ?? url;
  const displayOrigin = URL.canParse(shown) ? new URL(shown).origin : null;
  return { ...(publicUrl !== undefined && { url: publicUrl }), displayOrigin };
}
