import { delay } from '#shared/async/abort.ts';
import { clientConfigPaths, clientConfigVersionKey } from '#shared/client-config.ts';
import { featureGateNamespace } from '#shared/feature-gate.ts';
import { type Call, HttpError, json, type Route } from '../core/call.ts';
import type { Accounts } from '../sign-in/accounts.ts';
import type { Identity } from '../sign-in/identities.ts';
import { type ConfiguredValues, ConfigurationStore } from './configuration-store.ts';

const keepAliveIntervalMs = 20_000;

/** The namespaces whose keys are the modules of a document. Each has its own route. */
const documents = {
  clientConfig: 'client-config',
  enterpriseSettings: 'enterprise-settings',
  industryEditions: 'industry-editions',
  profileOverride: 'profile-override',
};

/** Serves feature gates, the client configuration and the organisation's settings, and streams their changes. */
export class ConfigurationService {
  readonly #accounts: Accounts;
  readonly #store: ConfigurationStore;

  constructor(options: { folder: string; accounts: Accounts; values?: ConfiguredValues }) {
    this.#accounts = options.accounts;
    this.#store = new ConfigurationStore(options.folder, options.values);
  }

  get routes(): Route[] {
    const get = (path: string, handle: Route['handle']): Route => ({ method: 'GET', path, handle });
    const { standard, premium, enterpriseSettings, industryEditions } = clientConfigPaths;
    return [
      get('/config/v1/values', (call) => this.#listValues(call)),
      get('/config/v1/changes', (call) => this.#followValues(call)),
      get('/config/v1/profile-override', (call) => this.#readProfileOverride(call)),
      get(standard, (call) => this.#readDocument(call, documents.clientConfig)),
      get(premium, (call) => this.#readDocument(call, documents.clientConfig)),
      get(industryEditions, (call) => this.#readDocument(call, documents.industryEditions)),
      get(enterpriseSettings, (call) => {
        this.#requireMember(call);
        return this.#readDocument(call, documents.enterpriseSettings);
      }),
      get(`${enterpriseSettings}/snapshots`, (call) => this.#followEnterpriseSettings(call)),
    ];
  }

  /** Sets a value and tells the connected clients. Omitting it restores the default; null removes the key. */
  set(namespace: string, key: string, value?: unknown): void {
    this.#store.set(namespace, key, value);
  }

  restoreDefaults(): void {
    this.#store.restoreDefaults();
  }

  /** Returns the values of a namespace that apply to an identity. */
  read(namespace: string, identity: Identity): Record<string, unknown> {
    return this.#store.read(namespace, identity);
  }

  setGate(key: string, value?: unknown): void {
    this.set(featureGateNamespace, key, value);
  }

  #listValues(call: Call) {
    const { identity } = this.#accounts.requireAccess(call);
    const keys = call.url.searchParams.getAll('key');
    const namespaces = call.url.searchParams
      .getAll('namespace')
      .filter((name) => !name.includes('@') && !Object.values(documents).includes(name))
      .map((name) => {
        const values = this.#store.read(name, identity);
        if (name === featureGateNamespace) values[clientConfigVersionKey] = this.#store.version;
        const entries = Object.entries(values)
          .filter(([key]) => keys.length === 0 || keys.includes(key))
          .map(([key, value]) => [key, { value }]);
        return [name, Object.fromEntries(entries)];
      });
    return json({ namespaces: Object.fromEntries(namespaces) });
  }

  #readDocument(call: Call, namespace: string) {
    const { identity } = this.#accounts.requireAccess(call);
    const wanted = call.url.searchParams.get('modules')?.split(',');
    const { version } = this.#store;
    if (isUnchanged(call, version)) return { status: 304 };
    const modules = Object.entries(this.#store.read(namespace, identity));
    const config = Object.fromEntries(modules.filter(([key]) => wanted?.includes(key) ?? true));
    return json({ version, config });
  }

  /** This document belongs to the package and not to an account, so it needs no token. */
  #readProfileOverride(call: Call) {
    const { version } = this.#store;
    if (isUnchanged(call, version)) return { status: 304 };
    return json({
      version,
      edition: 'local',
      override: this.#store.read(documents.profileOverride),
    });
  }

  #followValues(call: Call): Promise<undefined> {
    this.#accounts.requireAccess(call);
    return this.#stream(call, 'change', (change) => change);
  }

  #followEnterpriseSettings(call: Call): Promise<undefined> {
    const identity = this.#requireMember(call);
    const wanted = call.url.searchParams.get('modules')?.split(',') ?? [];
    const readBatch = () => {
      const values = this.#store.read(documents.enterpriseSettings, identity);
      const revision = String(this.#store.version);
      const modules = wanted.map((key) => [key, { revision, value: values[key] ?? null }]);
      return { modules: Object.fromEntries(modules) };
    };
    return this.#stream(call, 'snapshot', readBatch, readBatch());
  }

  /** Sends `first`, if given, and then one event for each change until the client disconnects. */
  async #stream(
    { response, signal }: Call,
    event: string,
    describe: (change: object) => object,
    first?: object,
  ): Promise<undefined> {
    signal.throwIfAborted();
    response.writeHead(200, { 'content-type': 'text/event-stream', 'cache-control': 'no-store' });
    const send = (data: object) =>
      response.write(`event: ${event}\ndata: ${JSON.stringify(data)}\n\n`);
    const stop = this.#store.onChange((change) => {
      try {
        send(describe(change));
      } catch {
        // The state file is damaged. The client reconnects, and that request reports it.
        response.destroy();
      }
    });
    signal.addEventListener('abort', stop);
    if (first) send(first);
    for (;;) {
      response.write(': still here\n\n');
      await delay(keepAliveIntervalMs, signal);
    }
  }

  #requireMember(call: Call) {
    const { identity } = this.#accounts.requireAccess(call);
    if (identity.organization) return identity;
    throw new HttpError('FORBIDDEN', json({ error: 'organization_required' }, 403));
  }
}

function isUnchanged({ url }: Call, version: number): boolean {
  return url.searchParams.get('sinceVersion') === String(version);
}
