import type { Guest } from '#platform/shell/guests/api.ts';
import { errorCode } from '#shared/errors.ts';
import { normalizeInAppBrowserUrl } from '#shared/in-app-browser/browser-url.ts';
import type { PageIdentities } from '../sites/page-identity.ts';
import type { TabPublisher } from '../tabs/tab-publisher.ts';
import { type InAppBrowserTab, isGuestOf } from '../tabs/tab-record.ts';
import type { TabStore } from '../tabs/tab-store.ts';
import type { GuestBudget } from './guest-budget.ts';
import type { GuestClosing } from './guest-closing.ts';
import {
  createManagedPageState,
  type ManagedPagePolicy,
  type ManagedPageState,
  projectManagedLocation,
} from './managed-page.ts';
import { beginLoading, cancelManagedReload } from './navigation-state.ts';

interface Deps {
  tabs: TabStore;
  publisher: TabPublisher;
  budget: GuestBudget;
  closing: GuestClosing;
  identities: PageIdentities;
}

/** Drives the pages whose address belongs to the owner of embedded content, and stays private where that says so. */
export class ManagedPages {
  readonly #deps: Deps;
  readonly #states = new WeakMap<InAppBrowserTab, ManagedPageState>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  manage(tab: InAppBrowserTab, policy: ManagedPagePolicy): ManagedPageState {
    const state = createManagedPageState(policy);
    this.#states.set(tab, state);
    return state;
  }

  get(tab: InAppBrowserTab): ManagedPageState | undefined {
    return this.#states.get(tab);
  }

  /** Returns false if the page cannot go there now. Without a guest, the navigation waits for one. */
  navigateManagedPage(
    tab: InAppBrowserTab,
    state: ManagedPageState,
    { url, displayUrl }: { url: string; displayUrl: string },
  ): boolean {
    const { tabs, publisher, budget, closing } = this.#deps;
    const guest = tabs.guestOf(tab);
    if ((guest && closing.isClosing(guest)) || budget.isSuspending(tab)) return false;
    const target = normalizeInAppBrowserUrl(url);
    const publicUrl = state.policy.toPublicUrl(displayUrl);
    if (publicUrl === undefined || target === undefined) return false;
    budget.cancelSuspension(tab);
    cancelManagedReload(tab, state);
    state.pending = target;
    tab.navigationSeq += 1;
    const location = projectManagedLocation(state, target);
    tab.pendingUrl = location.url === undefined ? null : publicUrl;
    tab.displayOrigin = location.displayOrigin;
    beginLoading(tab);
    publisher.publish(tab);
    if (guest) this.dispatchManagedNavigation(tab, guest, state);
    return true;
  }

  dispatchManagedNavigation(tab: InAppBrowserTab, guest: Guest, state: ManagedPageState): void {
    const { budget, closing, identities } = this.#deps;
    const { pending } = state;
    if (pending === undefined || !isGuestOf(tab, guest)) return;
    if (closing.isClosing(guest) || budget.isSuspending(tab)) return;
    state.pending = undefined;
    state.failedUrl = undefined;
    state.hasNavigated = true;
    const { navigationSeq } = tab;
    const onFailure = (error: unknown): void => {
      if (errorCode(error) === 'ERR_ABORTED') return;
      if (!isGuestOf(tab, guest) || tab.navigationSeq !== navigationSeq) return;
      if (tab.loadState === 'loading') this.#markFailed(tab, state, pending);
    };
    try {
      identities.runWithPageIdentity(tab, () => guest.load(pending)).catch(onFailure);
    } catch (error) {
      onFailure(error);
    }
  }

  /** Loads the page again. Until that starts, the tab can return to its present location. */
  async reload(tab: InAppBrowserTab, guest: Guest, state: ManagedPageState): Promise<void> {
    const { url, displayOrigin } = tab;
    state.reload = { previous: { url, displayOrigin } };
    if (!(await guest.reload())) cancelManagedReload(tab, state);
  }

  #markFailed(tab: InAppBrowserTab, state: ManagedPageState, url: string): void {
    const location = projectManagedLocation(state, url);
    state.failedUrl = location.url;
    tab.url = location.url ?? tab.url;
    tab.displayOrigin = location.displayOrigin;
    tab.pendingUrl = null;
    tab.loadState = 'failed';
    this.#deps.publisher.publish(tab);
  }
}
