import type { Tool } from '@modelcontextprotocol/client';
import { assertLocalIdentityScope, requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { IdentityConnectorConfigStore } from '#main/lib/mcp/connectors/connector-store.ts';
import type { AccountConnectorStatus } from '#shared/app-connectors/account-connector-status.ts';
import type { SubConnectorTools } from '#shared/app-connectors/connector-tools.ts';
import { workerTools } from '#shared/app-connectors/worker-protocol.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import {
  type AccountConnectorPreference,
  accountConnectorPreferenceSchema,
} from '#shared/mcp/connector.ts';
import { type ConfirmationDeps, registerConfirmations } from './confirmations.ts';
import type { ProviderCredentials } from './provider-credentials.ts';
import type { WorkerProvider } from './worker-provider.ts';
import type { WorkerSignIn } from './worker-sign-in.ts';

type PreferenceKey = 'googleConnector' | 'microsoft365Connector';

export interface AccountConnectorDeps {
  name: string;
  label: string;
  preferenceKey: PreferenceKey;
  subConnectors: SubConnectorTools;
  store: Pick<IdentityConnectorConfigStore, 'preference' | 'setPreference' | 'mutateSync'>;
  credentials: ProviderCredentials;
  provider: WorkerProvider;
  signIn: Pick<WorkerSignIn, 'connect' | 'cancelPkceAuth' | 'isWaiting'>;
  /** Keeps the record that the recommended connectors show. */
  lifecycle: { markInstalled(): void; markReady(): void; markNotReady(): void; forget(): void };
  log: CategoryLogger;
}

/** The worker ends in any case, so a busy one is not waited for. */
const logoutTimeoutMs = 2000;

/** What an identity's worker last reported. */
interface RuntimeState {
  scope: LocalIdentityScope;
  authState: 'connected' | 'disconnected';
  account?: string;
  serverState: AccountConnectorStatus['serverState'];
  lastError?: string;
}

/**
 * The control surface of a connector that works with the user's account at a service. Every operation runs for the
 * identity of its caller.
 */
export class AccountConnector {
  protected readonly deps: AccountConnectorDeps;
  readonly #changed = new Emitter();
  #state: RuntimeState | undefined;

  /** Fires when `getStatus` may return something else. */
  readonly onChanged = this.#changed.on;

  constructor(deps: AccountConnectorDeps) {
    this.deps = deps;
  }

  /** Says that something outside has changed what `getStatus` or the connector's visibility depends on. */
  announceChange(): void {
    this.#changed.emit();
  }

  /** Asks the user before agents send, share or delete something with this connector, until disposed. */
  registerConfirmations(deps: Pick<ConfirmationDeps, 'registry' | 't' | 'authorizeFile'>): Dispose {
    const { subConnectors, provider, name, label } = this.deps;
    return registerConfirmations(subConnectors, { ...deps, provider, name, label });
  }

  /** Decides once whether the connector is on for an identity that has used it before. */
  resolveConnectorEnabledOnUpgrade(wasLegacyEnabled = false): boolean {
    const { label, log } = this.deps;
    const { enabled, authState, subConnectors } = this.readPreference();
    if (enabled !== undefined) return enabled;
    const hasSubConnector = Object.values(subConnectors).includes(true);
    const isEnabled = hasSubConnector || authState === 'connected' || wasLegacyEnabled;
    this.changePreference({ enabled: isEnabled });
    const facts = { isEnabled, hasSubConnector, authState, wasLegacyEnabled };
    log.info(`${label} connector enabled state initialized`, facts);
    return isEnabled;
  }

  /** Returns the tools of the sub-connectors that are on, in the worker's order. */
  getAllowedTools(tools: readonly Tool[]): readonly Tool[] {
    const { subConnectors } = this.readPreference();
    const allowed = new Set(
      Object.entries(this.deps.subConnectors).flatMap(([id, names]) =>
        subConnectors[id] && this.isSubConnectorVisible(id) ? Object.keys(names) : [],
      ),
    );
    return tools.filter(({ name }) => allowed.has(name));
  }

  isSubConnectorVisible(_id: string): boolean {
    return true;
  }

  async enableConnector(): Promise<void> {
    const { lifecycle, label, log } = this.deps;
    this.assertAllowed('enable');
    log.info(`Enabling ${label} connector`);
    lifecycle.markInstalled();
    this.changePreference({ enabled: true });
    // Without a client nobody can be signed in, so the worker would only cost memory.
    if (this.hasClient()) await this.refreshAuthState();
    this.#changed.emit();
  }

  /** Takes the tools away. The sign-in is kept for when the connector is enabled again. */
  async disableConnector(): Promise<void> {
    const { provider, signIn, lifecycle } = this.deps;
    signIn.cancelPkceAuth();
    this.changePreference({ enabled: false });
    await provider.unregister();
    this.#state = undefined;
    lifecycle.markNotReady();
    this.#changed.emit();
  }

  async enableSubConnector(id: string): Promise<void> {
    const { lifecycle, provider, label, log } = this.deps;
    this.assertAllowed('enable');
    log.info(`Enabling ${label} sub-connector`, { id });
    lifecycle.markInstalled();
    this.assertSubConnector(id);
    this.#setSubConnector(id, true);
    const scope = requireChatIdentityScope();
    const { enabled, authState } = this.readPreference();
    if (enabled && authState === 'connected' && !provider.isRegistered(scope)) {
      await this.ensureServerReady();
    }
  }

  disableSubConnector(id: string): void {
    this.#setSubConnector(id, false);
  }

  /** Lets the user sign in. Settles when that is done; the first sign-in switches every part on. */
  async connectAccount(onPageOpened?: (url: string) => void): Promise<void> {
    const scope = requireChatIdentityScope();
    this.assertAllowed('enable');
    if (!this.hasClient()) throw new CodedError('ACCOUNT_CONNECTOR_CLIENT_REQUIRED');
    await this.ensureServerReady();
    const signingIn = this.deps.signIn.connect(scope, onPageOpened);
    this.#changed.emit();
    const account = await signingIn.finally(() => this.#changed.emit());
    assertLocalIdentityScope(scope);
    const { subConnectors } = this.readPreference();
    const isFirst = Object.keys(subConnectors).length === 0;
    this.changePreference({
      enabled: true,
      ...(isFirst && {
        subConnectors: Object.fromEntries(
          Object.keys(this.deps.subConnectors)
            .filter((id) => this.isSubConnectorVisible(id))
            .map((id) => [id, true]),
        ),
      }),
    });
    this.#setAuth(scope, account ?? this.deps.label);
  }

  cancelConnect(): void {
    this.deps.signIn.cancelPkceAuth();
  }

  /** Signs the account out here, also if the service cannot be told. */
  async disconnectAccount(): Promise<void> {
    const { provider, signIn, label, log } = this.deps;
    const scope = requireChatIdentityScope();
    log.info(`Disconnecting ${label} account`);
    signIn.cancelPkceAuth();
    // What is stored goes first, because the user may leave the application while the worker answers.
    provider.deleteStoredAuth(scope);
    this.changePreference({ authState: 'disconnected' });
    if (provider.isRegistered(scope)) {
      const options = { timeoutMs: logoutTimeoutMs };
      await provider.callInternalTool(workerTools.LOGOUT, {}, options).catch((error: unknown) => {
        log.warn(`${label} worker logout failed`, { error: errorMessage(error) });
      });
    }
    await provider.unregister();
    // A call that was still running may have stored a renewed sign-in.
    provider.deleteStoredAuth(scope);
    this.#setAuth(scope, undefined);
    log.info(`${label} account disconnected`);
  }

  getStatus(): AccountConnectorStatus {
    const { subConnectors } = this.deps;
    const {
      enabled = false,
      authState,
      organizationMode,
      subConnectors: on,
    } = this.readPreference();
    const state = this.#stateOf(requireChatIdentityScope());
    return {
      enabled,
      authState: state?.authState ?? authState,
      isSigningIn: this.deps.signIn.isWaiting,
      account: state?.account,
      hasClient: this.hasClient(),
      serverState: state?.serverState ?? 'idle',
      lastError: state?.lastError,
      orgMode: organizationMode,
      subConnectors: Object.keys(subConnectors).map((id) => ({ id, enabled: on[id] === true })),
    };
  }

  /** Starts the worker, and keeps the reason if that fails. */
  async ensureServerReady(): Promise<void> {
    const { provider, label, log } = this.deps;
    const scope = requireChatIdentityScope();
    if (!provider.isRegistered(scope)) {
      this.#changeState(scope, { serverState: 'initializing', lastError: undefined });
    }
    try {
      await provider.ensureReady(scope);
      this.#changeState(scope, { serverState: 'ready', lastError: undefined });
    } catch (error) {
      const lastError = errorMessage(error);
      this.#changeState(scope, { serverState: 'error', lastError });
      log.error(`Failed to prepare ${label} connector worker`, { error: lastError });
      const options = { message: lastError, cause: error };
      throw new CodedError('ACCOUNT_CONNECTOR_START_FAILED', options);
    }
  }

  /** Starts the worker of an identity that uses the connector. Others cost nothing. */
  async start(): Promise<void> {
    const isEnabled = this.resolveConnectorEnabledOnUpgrade();
    if (!isEnabled || this.readPreference().authState !== 'connected') return;
    await this.ensureServerReady();
    // Without a network this takes long, and the connectors that start next must not wait for it.
    this.checkSignIn();
  }

  /** Finds out in the background whether the service still accepts the sign-in, which it may end at any time. */
  checkSignIn(): void {
    const { provider, label, log } = this.deps;
    if (!provider.isRegistered(requireChatIdentityScope())) return;
    if (this.getStatus().authState !== 'connected') return;
    this.refreshAuthState().catch((error: unknown) => {
      log.warn(`Failed to check the ${label} sign-in`, { error: errorMessage(error) });
    });
  }

  /** Ends the worker and forgets its account, before another identity becomes active. */
  async stop(): Promise<void> {
    this.deps.signIn.cancelPkceAuth();
    this.#state = undefined;
    await this.deps.provider.unregister();
  }

  /** Signs out, and removes the connector with everything that it has stored. */
  async uninstall(): Promise<void> {
    const { name, store, credentials, lifecycle } = this.deps;
    const scope = requireChatIdentityScope();
    await this.disconnectAccount();
    credentials.delete(scope, this.#clientKey);
    this.changePreference({ enabled: false, subConnectors: {}, organizationMode: false });
    store.mutateSync(scope, (document) => {
      document.connectors = document.connectors.filter((record) => record.name !== name);
    });
    lifecycle.forget();
    this.#changed.emit();
  }

  /** Returns the OAuth client that the user has created at the service. */
  readClient(scope = requireChatIdentityScope()): unknown {
    return this.deps.credentials.read(scope, this.#clientKey);
  }

  /** Replaces the OAuth client. A sign-in made with the old one ends. */
  async saveClient(client: unknown): Promise<void> {
    const scope = requireChatIdentityScope();
    await this.disconnectAccount();
    assertLocalIdentityScope(scope);
    this.deps.credentials.write(scope, this.#clientKey, client);
    this.#changed.emit();
  }

  protected hasClient(): boolean {
    return this.readClient() !== null;
  }

  /** Throws if the account's policies rule the connector out. */
  protected assertAllowed(_action: 'enable'): void {}

  protected assertSubConnector(id: string): void {
    if (!(id in this.deps.subConnectors)) throw new CodedError('INVALID_REQUEST');
  }

  protected readPreference(): AccountConnectorPreference {
    const { store, preferenceKey } = this.deps;
    const stored = store.preference(requireChatIdentityScope(), preferenceKey);
    return accountConnectorPreferenceSchema.parse(stored ?? {});
  }

  protected changePreference(change: Partial<AccountConnectorPreference>): void {
    const { store, preferenceKey } = this.deps;
    const next = { ...this.readPreference(), ...change };
    store.setPreference(requireChatIdentityScope(), preferenceKey, next);
  }

  /** Starts the worker and asks it who is signed in. */
  protected async refreshAuthState(): Promise<void> {
    const scope = requireChatIdentityScope();
    await this.ensureServerReady();
    const reply = await this.deps.provider.callInternalTool(workerTools.GET_AUTH_STATE, {
      forceRefresh: true,
    });
    const account = typeof reply.account === 'string' ? reply.account : this.deps.label;
    this.#setAuth(scope, reply.signedIn === true ? account : undefined);
  }

  get #clientKey(): string {
    return `${this.deps.name}:client`;
  }

  #setSubConnector(id: string, isOn: boolean): void {
    const { subConnectors } = this.readPreference();
    this.changePreference({ subConnectors: { ...subConnectors, [id]: isOn } });
    this.#changed.emit();
  }

  #setAuth(scope: LocalIdentityScope, account: string | undefined): void {
    const authState = account === undefined ? 'disconnected' : 'connected';
    if (authState === 'connected') this.deps.lifecycle.markReady();
    else this.deps.lifecycle.markNotReady();
    this.changePreference({ authState });
    this.#changeState(scope, { authState, account, lastError: undefined });
  }

  #stateOf(scope: LocalIdentityScope): RuntimeState | undefined {
    return this.#state?.scope.activationId === scope.activationId ? this.#state : undefined;
  }

  #changeState(scope: LocalIdentityScope, change: Partial<RuntimeState>): void {
    const before = this.#stateOf(scope) ?? {
      scope,
      authState: this.readPreference().authState,
      serverState: 'idle' as const,
    };
    this.#state = { ...before, ...change };
    this.#changed.emit();
  }
}
