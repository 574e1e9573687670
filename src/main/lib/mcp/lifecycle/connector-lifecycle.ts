import { getChatIdentityScope } from '#main/auth/identity/scope.ts';

/** Says how far a built-in connector has come. */
export interface ConnectorLifecycleRecord {
  installed: boolean;
  ready: boolean;
}

/** Remembers which built-in connectors each identity has installed. The connectors keep their record current. */
export class ConnectorLifecycle {
  readonly #records = new Map<string, ConnectorLifecycleRecord>();
  readonly #identityKey: () => string;

  constructor(identityKey = () => getChatIdentityScope()?.identityKey ?? '') {
    this.#identityKey = identityKey;
  }

  getConnectorLifecycleRecord(id: string): ConnectorLifecycleRecord {
    return { ...(this.#records.get(this.#keyOf(id)) ?? { installed: false, ready: false }) };
  }

  /** Creates the record. An existing one is kept. */
  initializeConnectorLifecycleRecord(id: string, record: ConnectorLifecycleRecord): void {
    const key = this.#keyOf(id);
    if (!this.#records.has(key)) this.#records.set(key, { ...record });
  }

  markConnectorInstalled(id: string): void {
    this.#update(id, { installed: true });
  }

  markConnectorReadyIfInstalled(id: string): void {
    if (this.getConnectorLifecycleRecord(id).installed) this.#update(id, { ready: true });
  }

  markConnectorNotReady(id: string): void {
    this.#update(id, { ready: false });
  }

  markConnectorUninstalled(id: string): void {
    this.#update(id, { installed: false, ready: false });
  }

  #update(id: string, change: Partial<ConnectorLifecycleRecord>): void {
    this.#records.set(this.#keyOf(id), { ...this.getConnectorLifecycleRecord(id), ...change });
  }

  #keyOf(id: string): string {
    return JSON.stringify([this.#identityKey(), id]);
  }
}

export const connectorLifecycle = new ConnectorLifecycle();
