import { isDeepStrictEqual } from 'node:util';
import { onNetworkReturned } from '#main/lib/network/network-return.ts';
import { CountedLease } from '#shared/async/counted-lease.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type { DeviceAccess } from '#shared/device-sync/gateway-frames.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { GatewayDiscovery } from '#shared/profile/deployments.ts';
import { type CollaborationSession, CollaborationSignIn } from './collaboration-sign-in.ts';
import {
  DeviceGatewayClient,
  type DeviceGatewayClientOptions,
  type Downlink,
  type GatewayEvent,
  type GatewayState,
  type RequestHandler,
} from './device-gateway-client.ts';
import type {
  GatewayConnection,
  GatewayConnectionLease,
  GatewayConnectionOptions,
} from './gateway-connection.ts';
import { GatewayError } from './gateway-error.ts';
import { type GatewayAccounts, type GatewayScope, readAccountScope } from './gateway-scope.ts';
import { publishRecords, type SessionRecordsUpdate } from './publish-records.ts';

/** Who uses the connection. While it is reserved for the collaboration, nobody else may. */
export type GatewayConsumer = 'office' | 'collaboration';

interface Entry {
  client: DeviceGatewayClient;
  scope: GatewayScope;
  deviceId: string;
  deviceName: string;
  connection: GatewayConnection;
}

interface Deps {
  accounts: GatewayAccounts;
  /** Returns null if the deployment has no device gateway. */
  getDiscovery: () => GatewayDiscovery | null;
  fetch: typeof fetch;
  /** Returns null while the id would not survive a restart. */
  getDeviceId: () => string | null;
  getDeviceName: (userId: string) => string;
  platform: string;
  appVersion: string;
  getAccess: () => DeviceAccess;
  onAccessChanged: (listener: () => void) => Dispose;
  /** Starts what follows the user's other devices. It ends with the last request for the connection. */
  onRequested?: (gateway: DeviceGateway) => Dispose;
  dispatchPush: (downlink: Downlink) => { status: 200 | 400 | 503 };
  firstRetryMs?: number;
  log: CategoryLogger;
}

const appKey = 'nuvikwork-desktop';
/** After how many refusals in a row a computer that was never registered stops trying. */
const registerRejectLimit = 8;

/**
 * Holds the one connection to the device gateway. It is open while somebody requests it and a user is signed in, and belongs
 * to that identity alone.
 */
export class DeviceGateway {
  readonly #deps: Deps;
  readonly #log: CategoryLogger;
  readonly #events: Emitter<GatewayEvent>;
  readonly #requests = new CountedLease((isRequested) => this.#follow(isRequested));
  #stopFollowing: Dispose[] = [];
  #entry: Entry | undefined;
  #scope: GatewayScope | null = null;
  /** Set once the gateway has ended the connection for good. Another scope clears it. */
  #isTerminal = false;
  #lastState: GatewayState | undefined;
  #registerRejections = 0;
  #wasEverReady = false;
  #isAuthRecoveryUsed = false;
  #server: RequestHandler | undefined;
  readonly #methods = new Map<string, RequestHandler>();
  #collaboration: CollaborationSignIn | undefined;
  readonly #retirements = new Set<() => Promise<void>>();

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#log = deps.log;
    this.#events = new Emitter((error) => this.#log.warn('A gateway listener failed', { error }));
  }

  /** Returns whether the deployment has a device gateway. */
  isGatewaySdkAvailable(): boolean {
    return this.#deps.getDiscovery() !== null;
  }

  /** Keeps the connection open until the returned function, and those of all other callers, were called. */
  requestConnection(): Dispose {
    return this.#requests.acquire();
  }

  readonly onGatewayEvent = (listener: (event: GatewayEvent) => void): Dispose =>
    this.#events.on(listener);

  /** Calls `retire` when a connection is given up. The connection's client is closed once that has ended. */
  onClientRetired(retire: () => Promise<void>): Dispose {
    this.#retirements.add(retire);
    return () => void this.#retirements.delete(retire);
  }

  /** Answers the requests of the user's other devices until disposed. */
  serveRequests(serve: RequestHandler): Dispose {
    if (this.#server) throw new Error('The requests of other devices are served already');
    this.#server = serve;
    return () => {
      if (this.#server === serve) this.#server = undefined;
    };
  }

  /** Answers one kind of request until disposed, even while other devices may not work on this computer. */
  serveMethod(method: string, serve: RequestHandler): Dispose {
    this.#methods.set(method, serve);
    return () => {
      if (this.#methods.get(method) === serve) this.#methods.delete(method);
    };
  }

  /** Reserves the connection for the collaboration, whose sign-in takes the place of the account. */
  reserveForCollaboration(read: () => CollaborationSession | undefined): Dispose {
    this.#collaboration?.clearExpiry();
    const signIn = new CollaborationSignIn(read, () => this.#reconcile());
    this.#collaboration = signIn;
    this.#reconcile();
    return () => {
      if (this.#collaboration !== signIn) return;
      this.#collaboration = undefined;
      signIn.clearExpiry();
      this.#reconcile();
    };
  }

  async getGatewayClient(): Promise<DeviceGatewayClient | null> {
    this.#reconcile();
    return this.#entry?.client ?? null;
  }

  getGatewayConnectionState(): GatewayState | null {
    return this.#isTerminal ? 'terminated' : (this.#entry?.client.getState() ?? null);
  }

  isGatewayConnected(): boolean {
    return this.#entry?.client.getState() === 'ready';
  }

  /** Lends the connection. The holder checks the client's state. */
  getGatewayConnectionLease(consumer: GatewayConsumer = 'office'): GatewayConnectionLease | null {
    const entry = this.#lend(consumer);
    if (!entry) return null;
    const { client, deviceId, connection, scope } = entry;
    const { sessionGeneration, identityVersion, userId, orgId } = scope;
    return {
      client,
      deviceId,
      connection: structuredClone(connection),
      identity: JSON.stringify([sessionGeneration, identityVersion, userId, orgId, deviceId]),
    };
  }

  getGatewayConnectionOptions(
    consumer: GatewayConsumer = 'office',
  ): GatewayConnectionOptions | null {
    const entry = this.#lend(consumer);
    if (!entry || this.#isTerminal || !isDeepStrictEqual(this.readScope(), entry.scope))
      return null;
    const { connection, deviceId, deviceName } = entry;
    const token = this.#collaboration
      ? this.#collaboration.readSession()?.token
      : this.#deps.accounts.getAccessToken();
    if (!token || !['pc', 'mobile'].includes(connection.role)) return null;
    const { platform, appVersion } = this.#deps;
    return {
      ...structuredClone(connection),
      orgId: connection.orgId ?? '',
      token,
      device: { deviceId, deviceName, platform, appVersion },
    };
  }

  /** Tells the gateway the computer's name if it has changed. */
  refreshGatewayDeviceDisplayName(userId: string): void {
    const entry = this.#lend('office');
    if (!entry || this.#isTerminal || entry.scope.userId !== userId.trim()) return;
    const name = this.#deps.getDeviceName(entry.scope.userId);
    if (name === entry.deviceName) return;
    entry.client.setDeviceName(name);
    entry.deviceName = name;
    this.#log.info('gateway device display name pushed');
  }

  /** Publishes sessions of this computer for the user's other devices. `isComplete` says that there are no others. */
  async publishSessionRecords(update: SessionRecordsUpdate): Promise<void> {
    const client = this.#entry?.client;
    if (!client) throw new GatewayError('NOT_STARTED', 'The gateway is not in use');
    await publishRecords(client, update);
  }

  /** Returns whom the connection is for, or null. Without `isStrict`, an unconfirmed identity counts too. */
  readScope(isStrict = true): GatewayScope | null {
    if (this.#collaboration) return this.#collaboration.readScope();
    return readAccountScope(this.#deps.accounts, isStrict);
  }

  /** Ends the connection if it no longer belongs to the current identity. Returns that identity's scope. */
  synchronizeScope(): GatewayScope | null {
    if (!this.#requests.isHeld) return null;
    const scope = this.readScope();
    if (!scope) {
      this.#collaboration?.clearExpiry();
      const isGone = this.#collaboration || !isDeepStrictEqual(this.readScope(false), this.#scope);
      if (this.#scope && isGone) {
        this.#invalidate('identity_unavailable');
        this.#scope = null;
      }
      return null;
    }
    if (!isDeepStrictEqual(scope, this.#scope)) {
      this.#invalidate('identity_changed');
      this.#scope = scope;
      this.#isTerminal = false;
      this.#isAuthRecoveryUsed = false;
      this.#wasEverReady = false;
      this.#registerRejections = 0;
    }
    this.#collaboration?.awaitExpiry();
    return this.#scope;
  }

  handleSdkEvent(event: GatewayEvent, client: DeviceGatewayClient): void {
    // A connection that was given up has nothing to say any more.
    if (this.#entry?.client !== client) return;
    if (event.kind === 'state') this.#noteState(event);
    else if (event.kind === 'registered') {
      this.#log.info('gateway.registered');
      this.#registerRejections = 0;
    } else this.#log.warn('gateway.degraded', { degradeKind: event.degradeKind });
    if (!this.#collaboration) this.#events.emit(event);
  }

  #lend(consumer: GatewayConsumer): Entry | undefined {
    const owner: GatewayConsumer = this.#collaboration ? 'collaboration' : 'office';
    if (consumer !== owner) return undefined;
    this.synchronizeScope();
    return this.#entry;
  }

  #follow(isRequested: boolean): void {
    if (isRequested) {
      const { accounts, onAccessChanged, getAccess, onRequested } = this.#deps;
      const reconcile = (): void => this.#reconcile();
      this.#stopFollowing = [
        accounts.onAuthContextChanged(reconcile),
        accounts.onAuthReadinessChanged(reconcile),
        accounts.onIdentityCalibrated(reconcile),
        // In another network, something else may have refused the sign-in.
        onNetworkReturned(reconcile),
        onAccessChanged(() => this.#entry?.client.setAccess(getAccess())),
      ];
      this.#reconcile();
      if (onRequested) this.#stopFollowing.push(onRequested(this));
      return;
    }
    for (const stop of this.#stopFollowing.splice(0)) stop();
    this.#collaboration?.clearExpiry();
    this.#invalidate('not_requested');
    this.#scope = null;
  }

  /** Connects for the current identity unless that has happened. */
  #reconcile(): void {
    const scope = this.synchronizeScope();
    if (!scope || this.#isTerminal) return;
    if (this.#entry?.client.getState() === 'auth_suspended') {
      if (!this.#deps.accounts.getAccessToken()) return;
      this.#invalidate('credential_renewed');
    }
    if (!this.#entry) this.#connect(scope);
  }

  #connect(scope: GatewayScope): void {
    const { getDiscovery, getDeviceId, getDeviceName, accounts, ...deps } = this.#deps;
    const session = this.#collaboration?.readSession();
    const discovery = session ? { keyId: 1, ...session.connection.discovery } : getDiscovery();
    const deviceId = getDeviceId();
    if (!discovery || !deviceId) {
      this.#log.warn('gateway unavailable', { hasDiscovery: !!discovery, hasDeviceId: !!deviceId });
      return;
    }
    const { userId, orgId } = scope;
    const connection = session
      ? { ...session.connection, orgId, discovery }
      : { userId, orgId, appKey, role: 'pc', discovery };
    const deviceName = getDeviceName(userId);
    const options: DeviceGatewayClientOptions = {
      discovery,
      fetch: deps.fetch,
      tokens: session ? this.#collaboration!.tokens : accounts,
      device: {
        id: deviceId,
        name: deviceName,
        platform: deps.platform,
        version: deps.appVersion,
        ...deps.getAccess(),
      },
      onEvent: (event) => this.handleSdkEvent(event, client),
      onPush: deps.dispatchPush,
      onRequest: (method, params, signal) => this.#serve(client, method, params, signal),
      firstRetryMs: deps.firstRetryMs,
      log: this.#log,
    };
    const client = new DeviceGatewayClient(options);
    this.#entry = { client, scope, deviceId, deviceName, connection };
    this.#lastState = undefined;
    client.start();
  }

  async #serve(
    client: DeviceGatewayClient,
    method: string,
    params: unknown,
    signal: AbortSignal,
  ): Promise<unknown> {
    this.synchronizeScope();
    const isOwned = this.#entry?.client === client;
    const server = this.#methods.get(method) ?? this.#server;
    if (server && isOwned && !this.#collaboration) {
      const result = await server(method, params, signal);
      // The answer belongs to the identity that was asked.
      this.synchronizeScope();
      if (this.#entry?.client === client) return result;
    }
    const message = 'This computer does not accept requests';
    throw Object.assign(new Error(message), { code: 'UNAVAILABLE', reason: 'RUNTIME_NOT_READY' });
  }

  #noteState({
    state,
    terminateCode = 'unknown',
    terminateDetail,
    retryInMs,
  }: Extract<GatewayEvent, { kind: 'state' }>): void {
    this.#log.info('gateway.state', { state, retryInMs });
    this.#observeConnectionState(state);
    if (state === 'terminated') {
      const message = 'gateway terminated, not rebuilding (await next login or identity change)';
      this.#terminate('sdk_terminated');
      this.#log.warn(message, { terminateCode, terminateDetail });
    } else if (state === 'auth_suspended' && !this.#isAuthRecoveryUsed) {
      this.#isAuthRecoveryUsed = true;
      // The client reports this while it ends.
      queueMicrotask(() => this.#reconcile());
    }
  }

  #observeConnectionState(state: GatewayState): void {
    if (state === 'ready') {
      this.#registerRejections = 0;
      this.#wasEverReady = true;
      this.#isAuthRecoveryUsed = false;
    } else if (this.#lastState === 'registering' && state === 'backoff') {
      this.#registerRejections += 1;
      if (!this.#wasEverReady && this.#registerRejections >= registerRejectLimit) {
        this.#log.warn('gateway refuses this device, not rebuilding', { state });
        this.#terminate('register_rejected');
      }
    }
    this.#lastState = state;
  }

  #terminate(reason: string): void {
    this.#invalidate(reason);
    this.#isTerminal = true;
  }

  #invalidate(reason: string): void {
    const { client } = this.#entry ?? {};
    this.#entry = undefined;
    if (client) this.#retireClient(client, reason);
  }

  #retireClient(client: DeviceGatewayClient, reason: string): void {
    const retirements = Promise.all([...this.#retirements].map(async (retire) => retire()));
    client.stop(reason);
    const warn = (message: string, cause: string) => (error: unknown) =>
      this.#log.warn(message, { reason: cause, error: errorMessage(error) });
    void retirements
      .then(() => {}, warn('shared channel close failed', 'channel_close_error'))
      .then(() => client.close())
      .catch(warn('gateway close failed', 'sdk_close_error'));
  }
}
