import type { AuthContextChange } from '#shared/auth-events.ts';
import type { Page } from '#platform/shell/api.ts';
import type { Guest, GuestCookie, Guests, GuestSession } from '#platform/shell/guests/api.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import { cutText } from '#shared/cut-text.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import {
  createRelayRoute,
  MATERIAL_RELAY_HOST,
  MATERIAL_RELAY_ORIGIN,
  MATERIAL_RELAY_PATH,
  MATERIAL_RELAY_QUERY,
  toGuestAddress,
} from './relay.ts';

export type ContainerState = 'open' | 'closed' | 'identityUncalibrated';
export type ViewOutcome = ContainerState | 'gateClosed' | 'relayFailed';

interface Deps {
  guests: Pick<Guests, 'create' | 'session' | 'onOpened'>;
  /** Returns the partition of the identity that may use the library, if there is one. */
  getPartition: () => string | undefined;
  getOrigin: () => string;
  hostVersion: string;
  isCalibrated: () => boolean;
  /** Returns null if the user has signed out. Throws if the token cannot be renewed now. */
  fetchToken: () => Promise<string | null>;
  onAuthContextChanged: (listener: (change: Pick<AuthContextChange, 'reason'>) => void) => Dispose;
  /** Asks the user where to save a download. */
  chooseTarget: (fileName: string) => Promise<string | null>;
  report: (outcome: ViewOutcome) => void;
  log: Pick<CategoryLogger, 'debug' | 'info' | 'warn'>;
}

interface Container {
  readonly partition: string;
  readonly origin: string;
  /** The token in the session cookies. Null if they have to be written again. */
  token: string | null;
  valid: boolean;
}

const renewalIntervalMs = 5 * 60_000;
/** A page that keeps failing would fill the log. */
const DIAGNOSTIC_LOG_LIMIT = 20;
const CONSOLE_MESSAGE_MAX_LENGTH = 500;
const ignoredLoadErrors = [-3, -379];
const tokenCookieName = 'token';

/**
 * Shows the remote material library to the signed-in identity. The site is embedded in a page of ours, in a partition of its
 * own, whose cookies carry the access token.
 */
export class MaterialContainer {
  readonly #deps: Deps;
  readonly #prepared = new Map<string, Promise<GuestSession>>();
  readonly #guests = new Map<number, Guest>();
  readonly #writes = new SingleFlight<string, boolean>();
  readonly #openings = new SingleFlight<string, boolean>();
  #container: Container | undefined;
  #renewal: NodeJS.Timeout | undefined;
  #origin: string | undefined;
  #isFollowing = false;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /**
   * Shows the library in a slot of a page, as the user has left it there. Returns false while the identity cannot use it.
   */
  showIn(host: Page, slot: string): Promise<boolean> {
    return this.#openings.run(`${host.id} ${slot}`, async () => {
      const view = await this.readMaterialView();
      if (view.url === null) return false;
      const { url, partition } = view;
      const isShown = Array.from(this.#guests.values()).some(
        (guest) => guest.host === host && guest.slot === slot && guest.partition === partition,
      );
      if (!isShown) {
        const address = toGuestAddress(url);
        await this.#deps.guests.create({ host, slot, partition, url: address, embedsSite: true });
      }
      return true;
    });
  }

  /** Returns the address of the library, or null while the identity cannot use it. */
  async readMaterialView(): Promise<{ url: null } | { url: string; partition: string }> {
    const { getPartition, getOrigin, report } = this.#deps;
    const partition = getPartition();
    if (partition === undefined) {
      report('gateClosed');
      await this.#retire();
      return { url: null };
    }
    const origin = (this.#origin ??= getOrigin());
    let state: ContainerState;
    try {
      state = await this.openMaterialContainer(origin, partition);
    } catch (error) {
      report('relayFailed');
      throw error;
    }
    report(state);
    const url = `${MATERIAL_RELAY_ORIGIN}${MATERIAL_RELAY_PATH}${MATERIAL_RELAY_QUERY}`;
    return state === 'open' ? { url, partition } : { url: null };
  }

  async openMaterialContainer(origin: string, partition: string): Promise<ContainerState> {
    const { isCalibrated, log } = this.#deps;
    if (this.#container && this.#container.partition !== partition) {
      log.info('Retiring material partition after partition change');
      await this.#retire();
    }
    if (this.#hasGuests(partition)) return this.#container?.valid ? 'open' : 'closed';
    if (!isCalibrated()) {
      await this.#retire();
      return 'identityUncalibrated';
    }
    this.#follow();
    await this.#prepareMaterialSession(partition, origin);
    if (!this.#container?.valid) {
      this.#container = { partition, origin, token: null, valid: true };
    }
    return (await this.writeTokenCookie(this.#container)) ? 'open' : 'closed';
  }

  /**
   * Returns whether the cookies hold the current token. Throws, and leaves the library as it is, if the token cannot be
   * renewed now.
   */
  writeTokenCookie(container: Container): Promise<boolean> {
    return this.#writes.run(container.partition, () => this.#writeTokenCookie(container));
  }

  async #writeTokenCookie(container: Container): Promise<boolean> {
    const { fetchToken, getPartition } = this.#deps;
    const isStale = (): boolean =>
      this.#container !== container || !container.valid || getPartition() !== container.partition;
    if (isStale()) return false;
    const token = await fetchToken();
    if (isStale()) return false;
    if (token === null) {
      await this.#failClosed(container, 'tokenUnavailable');
      return false;
    }
    if (container.token === token) return true;
    let isWritten = false;
    try {
      const session = await this.#deps.guests.session(container.partition);
      for (const cookie of buildCookies(container.origin, token)) await session.setCookie(cookie);
      isWritten = true;
    } catch (error) {
      this.#deps.log.warn('Failed to write material session cookies', {
        error: errorMessage(error),
      });
    }
    if (isWritten && !isStale()) {
      container.token = token;
      return true;
    }
    if (this.#container !== container) {
      // The identity has left while its token was being written.
      if (isWritten) await this.#clear(container.partition);
    } else if (isWritten) await this.#retire();
    else await this.#failClosed(container, 'cookieWriteFailed');
    return false;
  }

  /** Has missing cookies written again with the next renewal. */
  async verifySessionCookies(container: Container): Promise<void> {
    const { log, guests } = this.#deps;
    const { token, origin, partition } = container;
    if (token === null) return;
    let found: GuestCookie[];
    try {
      found = await (await guests.session(partition)).cookies(origin);
    } catch (error) {
      log.warn('Failed to read material session cookies', { error: errorMessage(error) });
      return;
    }
    const missing = buildCookies(origin, token).filter(
      ({ name, value, domain }) =>
        !found.some((it) => it.name === name && it.value === value && it.domain === domain),
    );
    if (missing.length === 0) return;
    log.info('Material session cookies missing, rewriting', {
      names: missing.map(({ name }) => name),
    });
    if (container.token === token) container.token = null;
  }

  async onAuthContextChanged({ reason }: Pick<AuthContextChange, 'reason'>): Promise<void> {
    const { log, isCalibrated } = this.#deps;
    if (!this.#container || reason === 'login') return;
    if (reason === 'credential-refresh' && isCalibrated()) {
      log.debug('Renewing material session cookies after credential refresh');
      await this.writeTokenCookie(this.#container);
      return;
    }
    log.info('Retiring material partition after auth context change', { reason });
    await this.#retire();
  }

  #follow(): void {
    if (this.#isFollowing) return;
    this.#isFollowing = true;
    const { guests, onAuthContextChanged, log } = this.#deps;
    guests.onOpened((guest) => this.#watchMaterialGuest(guest));
    onAuthContextChanged((change) => {
      this.onAuthContextChanged(change).catch((error: unknown) =>
        log.warn('Failed to follow the account', { error: errorMessage(error) }),
      );
    });
  }

  /** Prepares a partition once. */
  #prepareMaterialSession(partition: string, origin: string): Promise<GuestSession> {
    const known = this.#prepared.get(partition);
    if (known) return known;
    const preparing = this.#prepare(partition, origin);
    this.#prepared.set(partition, preparing);
    preparing.catch(() => this.#prepared.delete(partition));
    return preparing;
  }

  async #prepare(partition: string, origin: string): Promise<GuestSession> {
    const { guests, hostVersion, chooseTarget, log } = this.#deps;
    const session = await guests.session(partition);
    const isOpen = (): boolean => this.#container?.partition === partition && this.#container.valid;
    const answer = createRelayRoute({ origin, hostVersion, isOpen });
    session.serve(
      MATERIAL_RELAY_HOST,
      async (request) => answer(request) ?? new Response(null, { status: 404 }),
    );
    session.setPermission((requestingOrigin, permission) => {
      const isAllowed = permission === 'clipboard-read' && requestingOrigin === origin;
      if (!isAllowed) {
        log.info('Rejected material permission request', { permission, requestingOrigin });
      }
      return isAllowed;
    });
    session.onDownload((download) => download.saveTo(chooseTarget(download.fileName)));
    return session;
  }

  #watchMaterialGuest(guest: Guest): void {
    const { partition } = guest;
    if (!this.#prepared.has(partition)) return;
    const { log } = this.#deps;
    let budget = DIAGNOSTIC_LOG_LIMIT;
    const report = (message: string, fields: object): void => {
      if (budget-- > 0) log.warn(message, fields);
    };
    this.#guests.set(guest.id, guest);
    guest.onNewWindow(({ url }) => {
      report('Denied material window open', { origin: URL.parse(url)?.origin });
    });
    guest.onLoadFailed(({ url, errorCode, errorDescription }) => {
      if (ignoredLoadErrors.includes(errorCode)) return;
      const address = describeAddress(url);
      report('Material frame failed to load', { address, errorCode, errorDescription });
    });
    guest.onSiteError(({ source, text, url = '', line }) => {
      const address = describeAddress(url);
      const error = cutText(text, CONSOLE_MESSAGE_MAX_LENGTH);
      if (source === 'script') report('Material page console error', { error, address, line });
      else report('Material resource request failed', { error, address });
    });
    guest.onCrashed(() => report('Material guest render process gone', {}));
    guest.onClosed(() => {
      this.#guests.delete(guest.id);
      if (!this.#hasGuests(partition)) this.#stopRenewal();
    });
    if (this.#container?.valid && this.#container.partition === partition) this.#renew();
  }

  /** Keeps the cookies up to date while somebody looks at the library. */
  #renew(): void {
    this.#renewal ??= setInterval(() => {
      const container = this.#container;
      if (!container?.valid) return;
      this.verifySessionCookies(container)
        .then(() => this.writeTokenCookie(container))
        .catch((error: unknown) =>
          this.#deps.log.warn('Failed to renew the material session', {
            error: errorMessage(error),
          }),
        );
    }, renewalIntervalMs).unref();
  }

  #stopRenewal(): void {
    clearInterval(this.#renewal);
    this.#renewal = undefined;
  }

  async #failClosed(container: Container, reason: string): Promise<void> {
    this.#deps.log.warn('Closing the material container', { reason });
    if (this.#container === container) await this.#retire();
  }

  /** Ends the container, with its pages and everything that its partition has stored. */
  async #retire(): Promise<void> {
    const container = this.#container;
    if (!container) return;
    this.#container = undefined;
    container.valid = false;
    this.#stopRenewal();
    const shown = Array.from(this.#guests.values()).filter(
      ({ partition }) => partition === container.partition,
    );
    await Promise.all(shown.map((guest) => guest.close().catch(() => undefined)));
    await this.#clear(container.partition);
  }

  async #clear(partition: string): Promise<void> {
    try {
      await (await this.#deps.guests.session(partition)).clear();
    } catch (error) {
      this.#deps.log.warn('Failed to clear the material partition', { error: errorMessage(error) });
    }
  }

  #hasGuests(partition: string): boolean {
    return Array.from(this.#guests.values()).some((guest) => guest.partition === partition);
  }
}

function buildCookies(origin: string, token: string): GuestCookie[] {
  const { hostname } = new URL(origin);
  const attributes = { path: '/', secure: true, httpOnly: true, sameSite: 'None' } as const;
  // The guests' browser keeps other cookies from sites that are embedded in a page of another one.
  const partitionKey = {
    topLevelSite: `http://${MATERIAL_RELAY_HOST}`,
    hasCrossSiteAncestor: true,
  };
  return [{ name: tokenCookieName, value: token, domain: hostname, ...attributes, partitionKey }];
}

/** Leaves out what may be secret. */
function describeAddress(url: string): string {
  const address = URL.parse(url);
  return address ? address.origin + address.pathname : 'unknown';
}
