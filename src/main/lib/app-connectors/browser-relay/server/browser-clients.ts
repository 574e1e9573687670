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

  closeAll(reason: string): void {
    for (const client of this.#clients.values()) {
      client.transport.close(reason);
      client.abandonRequests();
    }
    this.#clients.clear();
  }

  /** Keeps the active browser as long as it can, and otherwise takes the one that connected first. */
  getActive(): BrowserClient | undefined {
    const open = this.listOpen();
    const identified = open.filter((client) => client.identified);
    const current = open.find(({ id }) => id === this.#activeId);
    const isKept = current && (current.identified || identified.length === 0);
    const active = isKept ? current : (identified[0] ?? open[0]);
    this.#activeId = active?.id ?? null;
    return active;
  }

  /** Throws `CLIENT_NOT_ACTIVE` if no such browser is connected. */
  setActive(clientId: string): void {
    if (!this.summarize().some(({ id }) => id === clientId)) {
      throw createBrowserTabHandoffError('CLIENT_NOT_ACTIVE', 'This browser is not connected');
    }
    this.#activeId = clientId;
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
