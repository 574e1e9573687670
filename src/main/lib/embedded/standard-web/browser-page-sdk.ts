import type { Guest } from '#platform/shell/guests/api.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { StandardWebCloseDecision } from '#shared/standard-web/opening.ts';

/** A page of the in-app browser. A window that it opens is a tab, and so a page of its own. */
export interface ObservedSdkPage {
  readonly guest: Guest;
  readonly tabId: string;
  /** Returns whether the tab still shows this guest to the identity that opened it. */
  current(): boolean;
  presented(): boolean;
  /** Brings the page to the front. Returns whether it is shown. */
  activate(): Promise<boolean>;
  runInContext<Result>(work: () => Result): Result;
}

export interface SdkBinding {
  dispose(): void;
  prepareClose?(reason: string | undefined): Promise<unknown>;
}

/** Connects a page with the application. Returns undefined for a page that has nothing to connect. */
export type SdkAdmissionAdapter<Page extends ObservedSdkPage = ObservedSdkPage> = (
  page: Page,
  isCurrent: () => boolean,
) => Promise<SdkBinding | undefined>;

interface PageEntry<Page> {
  readonly page: Page;
  /** Rises when the binding is retired. */
  revision: number;
  binding?: SdkBinding;
  connecting?: Promise<void>;
}

/** Decides when a page of the in-app browser is connected with the application. Each has one binding at most. */
export class BrowserPageSdkAdmission<Page extends ObservedSdkPage = ObservedSdkPage> {
  readonly #log: Pick<CategoryLogger, 'warn'>;
  readonly #entries = new Map<Guest, PageEntry<Page>>();
  #adapter: SdkAdmissionAdapter<Page> | undefined;

  constructor({ log }: { log: Pick<CategoryLogger, 'warn'> }) {
    this.#log = log;
  }

  setAdapter(adapter: SdkAdmissionAdapter<Page>): Dispose {
    this.#adapter = adapter;
    return () => {
      if (this.#adapter === adapter) this.#adapter = undefined;
    };
  }

  /** Follows the page until disposed or closed. */
  observeBrowserSdkPage(page: Page): Dispose {
    const { guest } = page;
    if (this.#entries.has(guest)) {
      throw new CodedError('STANDARD_WEB_TARGET_CHANGED', {
        message: 'Browser guest SDK page is already observed',
      });
    }
    const entry: PageEntry<Page> = { page, revision: 0 };
    this.#entries.set(guest, entry);
    const retire = (): void => retireBinding(entry);
    const disposals = [
      guest.onNavigated(retire),
      guest.onCrashed(retire),
      guest.onLoaded(() => void this.requestBrowserSdkPage(guest)),
    ];
    const stop = (): void => {
      disposeAll(disposals.splice(0));
      if (this.#entries.get(guest) === entry) this.#entries.delete(guest);
      retire();
    };
    disposals.push(guest.onClosed(stop));
    return stop;
  }

  /** Connects the page unless it is connected. Returns whether it is connected then. */
  async requestBrowserSdkPage(
    guest: Guest,
    isWanted: () => boolean = () => true,
  ): Promise<boolean> {
    const entry = this.#entries.get(guest);
    const isPossible = (): boolean => isWanted() && entry!.page.current() && !guest.isClosed;
    if (!entry || !this.#adapter || !isPossible()) return false;
    if (entry.binding) return true;
    if (!entry.connecting) {
      const connecting = this.#connect(entry, isWanted).finally(() => {
        if (entry.connecting === connecting) entry.connecting = undefined;
      });
      entry.connecting = connecting;
    }
    await entry.connecting;
    return isPossible() && this.#entries.get(guest) === entry && entry.binding !== undefined;
  }

  /** Asks the page's binding whether the page may close. */
  async prepareBrowserSdkPageCloseDecision(
    guest: Guest,
    reason?: string,
  ): Promise<StandardWebCloseDecision> {
    const entry = this.#entries.get(guest);
    if (!entry) return reason === undefined ? 'allowed' : 'cancelled';
    const { binding, revision, page } = entry;
    const isLive = (): boolean => page.current() && !guest.isClosed;
    if ((reason !== undefined && !binding?.prepareClose) || !isLive()) return 'cancelled';
    try {
      const answer = binding?.prepareClose ? await binding.prepareClose(reason) : true;
      const isSame =
        this.#entries.get(guest) === entry &&
        entry.revision === revision &&
        entry.binding === binding;
      if (!isSame || !isLive()) return 'cancelled';
      if (answer === 'confirmed') return 'confirmed';
      return answer === true || answer === 'allowed' ? 'allowed' : 'cancelled';
    } catch {
      return 'cancelled';
    }
  }

  async #connect(entry: PageEntry<Page>, isWanted: () => boolean): Promise<void> {
    retireBinding(entry);
    const adapter = this.#adapter;
    const { revision, page } = entry;
    const { guest } = page;
    let isAdmitted = false;
    const isCurrent = (): boolean =>
      (isAdmitted || isWanted()) && entry.revision === revision && page.current();
    if (!adapter || !isCurrent() || guest.isClosed || !isWebPage(guest.address)) return;
    try {
      const binding = await page.runInContext(() => adapter(page, isCurrent));
      if (!binding) return;
      const isExpected =
        this.#entries.get(guest) === entry && isCurrent() && this.#adapter === adapter;
      if (!isExpected) return binding.dispose();
      isAdmitted = true;
      entry.binding = binding;
    } catch (error) {
      const details = { tabId: page.tabId, error: errorMessage(error) };
      this.#log.warn('Browser page SDK admission failed', details);
    }
  }
}

function retireBinding(entry: PageEntry<unknown>): void {
  const { binding } = entry;
  entry.revision += 1;
  entry.binding = undefined;
  binding?.dispose();
}

function isWebPage(address: string): boolean {
  const url = URL.parse(address);
  return url !== null && /^https?:$/.test(url.protocol) && !url.username && !url.password;
}
