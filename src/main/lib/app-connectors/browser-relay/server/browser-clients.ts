import type { BrowserClientSummary } from '#shared/app-connectors/browser-relay.ts';
import type { BrowserClient } from './browser-client.ts';
import { createBrowserTabHandoffError } from './tab-errors.ts';

type ClientInfo = Pick<BrowserClient, 'browserType' | 'extensionVersion' | 'extensionInstallType'>;

/** Holds the connected browsers, one of which is active. */
export class BrowserClients {
  /** What an extension has last reported. */
  lastInfo: ClientInfo | undefined;
  readonly #clients = new Map<string, BrowserClient>();
  #activeId: string | null = null;
  /** The browser that the user has chosen or the agent has used. No other one takes its place. */
  #keptBrowser: string | undefined;

  add(client: BrowserClient): void {
    this.#clients.set(client.id, client);
  }

  /** Returns false if the client has been removed before. */
  remove(client: BrowserClient): boolean {
    return this.#clients.delete(client.id);
  }

  /** Lists the clients whose connection is open, in the order in which they connected. */
  listOpen(): BrowserClient[] {
    return Array.from(this.#clients.values()).filter(({ transport }) => transport.isOpen);
  }

  /** Returns the browser that connected first among those whose extension has described itself. */
  findIdentified(): BrowserClient | undefined {
    return this.listOpen().find(({ identified }) => identified);
  }

  closeAll(reason: string): void {
    for (const client of this.#clients.values()) {
      client.transport.close(reason);
      client.abandonRequests();
    }
    this.#clients.clear();
  }

  /** Whether a browser is in use that has disconnected. Another one may belong to other accounts. */
  get isActiveMissing(): boolean {
    return this.#keptBrowser !== undefined && this.getActive() === undefined;
  }

  /** Returns the browser in use, if it is connected. Before the first use, it is the one that connected first. */
  getActive(): BrowserClient | undefined {
    const open = this.listOpen();
    if (this.#keptBrowser !== undefined) {
      const connections = open.filter(({ browserKey }) => browserKey === this.#keptBrowser);
      const kept = connections.find(({ id }) => id === this.#activeId) ?? connections.at(-1);
      this.#activeId = kept?.id ?? null;
      return kept;
    }
    const identified = this.findIdentified();
    const current = open.find(({ id }) => id === this.#activeId);
    const isKept = current && (current.identified || !identified);
    const active = isKept ? current : (identified ?? open[0]);
    this.#activeId = active?.id ?? null;
    return active;
  }

  /** Throws `CLIENT_NOT_ACTIVE` if no such browser is connected. */
  setActive(clientId: string): void {
    if (!this.summarize().some(({ id }) => id === clientId)) {
      throw createBrowserTabHandoffError('CLIENT_NOT_ACTIVE', 'This browser is not connected');
    }
    this.#activeId = clientId;
    this.keep(this.#clients.get(clientId));
  }

  /** Makes the browser the one in use until the user chooses another, also while it is disconnected. */
  keep(client: BrowserClient | undefined): void {
    if (client?.identified) this.#keptBrowser = client.browserKey;
  }

  /** Describes the browsers whose extension has described itself. */
  summarize(): BrowserClientSummary[] {
    const activeId = this.getActive()?.id;
    return this.listOpen()
      .filter(({ identified }) => identified)
      .map((client) => {
        const { id, displayName, browserType, connectedAt, browserConnectorInstallSourceId } =
          client;
        return {
          id,
          displayName,
          browserType,
          extensionVersion: client.extensionVersion ?? this.lastInfo?.extensionVersion ?? null,
          ...(browserConnectorInstallSourceId && { browserConnectorInstallSourceId }),
          capabilities: [...client.capabilities],
          connectedAt,
          active: id === activeId,
          transport: client.transport.kind,
        };
      });
  }
}
