import { setTimeout as sleep } from 'node:timers/promises';
import type { BrowserHostCommands } from '../host-commands.ts';
import type { PageIdentities } from '../sites/page-identity.ts';
import type { TabOpening } from '../tabs/tab-opening.ts';
import type { TabPublisher } from '../tabs/tab-publisher.ts';
import { type InAppBrowserTab, sessionRefOf } from '../tabs/tab-record.ts';

interface Deps {
  identities: PageIdentities;
  opening: Pick<TabOpening, 'activate'>;
  publisher: TabPublisher;
  hostCommands: Pick<BrowserHostCommands, 'requestHostCommandToRenderer'>;
  isCurrent: (tab: InAppBrowserTab) => boolean;
}

const pollMs = 20;
const timeoutMs = 1500;

/** Brings a tab to the front when its page asks for that. */
export class PageActivation {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns true once the tab is shown, and false if that does not happen in time. */
  async activateTabForPage(tab: InAppBrowserTab): Promise<boolean> {
    const { identities, opening, publisher, hostCommands, isCurrent } = this.#deps;
    if (!isCurrent(tab)) return false;
    identities.runWithPageIdentity(tab, () => {
      opening.activate(tab);
      publisher.publish(tab);
    });
    const { type } = await hostCommands.requestHostCommandToRenderer(tab.windowId, {
      source: 'standard-web-popup',
      identityScope: identities.leaseOf(tab)?.scope,
      args: [sessionRefOf(tab)],
    });
    if (type !== 'completed') return false;
    for (let waited = 0; waited < timeoutMs && !tab.presented; waited += pollMs) {
      await sleep(pollMs);
    }
    return isCurrent(tab) && tab.presented;
  }
}
