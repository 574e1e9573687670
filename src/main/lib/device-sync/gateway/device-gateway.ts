import { isDeepStrictEqual } from 'node:util';
import type { TokenSource } from '#main/auth/api/api-session.ts';
import type { AuthManager } from '#main/auth/auth-manager.ts';
import { onNetworkReturned } from '#main/lib/network/network-return.ts';
import { CountedLease } from '#shared/async/counted-lease.ts';
import { longestTimerMs } from '#shared/async/deadline.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import {
  type DeviceAccess,
  GATEWAY_ROUTE,
  MAX_GATEWAY_PAYLOAD_BYTES,
  type PublishRecords,
} from '#shared/device-sync/gateway-frames.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { GatewayDiscovery } from '#shared/profile/deployments.ts';
import {
  DeviceGatewayClient,
  type DeviceGatewayClientOptions,
  type Downlink,
  type GatewayEvent,
  type GatewayState,
  type RequestHandler,
} from './device-gateway-client.ts';
import { GatewayError } from './gateway-error.ts';

/** Who uses the connection. While it is reserved for the collaboration, nobody else may. */
export type GatewayConsumer = 'office' | 'collaboration';

/** The identity that a connection serves. */
interface GatewayScope {
  sessionGeneration: number;
  identityVersion: number;
  userId: string;
  orgId: string | null;
  /** Only while the connection is reserved for the collaboration. */
  connectionIdentity?: string;
}

/** The gateway environment that a client was built for. */
export interface GatewayConnection {
  userId: string;
  orgId: string | null;
  appKey: string;
  role: string;
  discovery: GatewayDiscovery;
}

/** The sign-in of the collaboration, for which the connection can be reserved. */
export interface CollaborationSession {
  token: string;
  /** In milliseconds since the epoch. */
  expiresAt: number;
  connection: Omit<GatewayConnection, 'discovery'> & {
    discovery: Omit<GatewayDiscovery, 'keyId'> & { keyId?: number };
  };
}

export interface GatewayConnectionLease {
  /** Shared with others, so the holder never closes it. */
  client: DeviceGatewayClient;
  deviceId: string;
  connection: GatewayConnection;
  /** Changes when the connection belongs to somebody else. */
  identity: string;
}

/** What another client needs to join the same gateway environment. */
interface GatewayConnectionOptions extends GatewayConnection {
  orgId: string;
  token: string;
  device: { deviceId: string; deviceName: string; platform: string; appVersion: string };
}

interface Entry {
  client: DeviceGatewayClient;
  scope: GatewayScope;
  deviceId: string;
  deviceName: string;
  connection: GatewayConnection;
}

type Accounts = TokenSource &
  Pick<
    AuthManager,
    | 'getAccessToken'
    | 'getAuthSessionGeneration'
    | 'getIdentityVersion'
    | 'getUser'
    | 'isAuthenticated'
    | 'isBusinessCredentialBlocked'
    | 'isIdentityCalibrated'
    | 'onAuthContextChanged'
    | 'onAuthReadinessChanged'
    | 'onIdentityCalibrated'
  >;

interface Deps {
  accounts: Accounts;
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
const collaborationGeneration = -2;
/** After how many refusals in a row a computer that was never registered stops trying. */
const registerRejectLimit = 8;
/** Leaves room for the list around the records. */
const maxRecordsBytes = MAX_GATEWAY_PAYLOAD_BYTES - 1024;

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
  #collaboration: (() => CollaborationSession | undefined) | undefined;
  #isReadingCollaboration = false;
  #expiry: { timer: NodeJS.Timeout; at: number } | undefined;
  readonly #retired = new WeakSet<DeviceGatewayClient>();
  readonly #closing = new Set<Promise<void>>();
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
    this.#collaboration = read;
    this.#reconcile();
    return () => {
      if (this.#collaboration !== read) return;
      this.#collaboration = undefined;
      this.#clearExpiry();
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
      ? this.#readCollaborationSession()?.token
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
  async publishSessionRecords({
    records,
    removed,
    isComplete = false,
  }: Pick<PublishRecords, 'records' | 'removed'> & { isComplete?: boolean }): Promise<void> {
    const client = this.#entry?.client;
    if (!client) throw new GatewayError('NOT_STARTED', 'The gateway is not in use');
    const send = (body: PublishRecords) =>
      client.call(GATEWAY_ROUTE.publishRecords, Buffer.from(JSON.stringify(body)));
    let batch: PublishRecords['records'] = [];
    let size = 0;
    for (const record of records) {
      const added = Buffer.byteLength(JSON.stringify(record)) + 1;
      if (size + added > maxRecordsBytes) {
        await send({ records: batch });
        [batch, size] = [[], 0];
      }
      batch.push(record);
      size += added;
    }
    if (batch.length > 0) await send({ records: batch });
    const session_ids = isComplete ? records.map(({ sessionId }) => sessionId) : undefined;
    if (session_ids || removed?.length) await send({ records: [], removed, session_ids });
  }

  /** Returns whom the connection is for, or null. Without `isStrict`, an unconfirmed identity counts too. */
  readScope(isStrict = true): GatewayScope | null {
    if (this.#collaboration) {
      const {
        userId,
        orgId,
        appKey: key,
        role,
        discovery,
      } = this.#readCollaborationSession()?.connection ?? {};
      if (!userId || !discovery) return null;
      const { url, publicKeyB64, keyId = 1 } = discovery;
      const organisation = orgId || null;
      return {
        sessionGeneration: collaborationGeneration,
        identityVersion: 0,
        userId,
        orgId: organisation,
        connectionIdentity: JSON.stringify([
          userId,
          organisation,
          key,
          role,
          url,
          publicKeyB64,
          keyId,
        ]),
      };
    }
    const { accounts } = this.#deps;
    if (accounts.isBusinessCredentialBlocked()) return null;
    if (isStrict && !(accounts.isIdentityCalibrated() && accounts.isAuthenticated())) return null;
    const user = accounts.getUser();
    const identityVersion = accounts.getIdentityVersion();
    if (!user?.id || identityVersion === null) return null;
    return {
      sessionGeneration: accounts.getAuthSessionGeneration(),
      identityVersion,
      userId: user.id,
      orgId: user.orgId || null,
    };
  }

  /** Ends the connection if it no longer belongs to the current identity. Returns that identity's scope. */
  synchronizeScope(): GatewayScope | null {
    if (!this.#requests.isHeld) return null;
    const scope = this.readScope();
    if (!scope) {
      if (this.#collaboration) this.#clearExpiry();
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
    const expiresAt = this.#collaboration && this.#readCollaborationSession()?.expiresAt;
    if (expiresAt) this.#armExpiry(expiresAt);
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
    this.#clearExpiry();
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
    const session = this.#collaboration && this.#readCollaborationSession();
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
      tokens: session ? this.#collaborationTokens : accounts,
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

  readonly #collaborationTokens: TokenSource = {
    ensureFreshAccessToken: async () => this.#readCollaborationSession()?.token ?? null,
    recoverAccessTokenFromUnauthorized: async () => null,
  };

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
    if (this.#retired.has(client)) return;
    this.#retired.add(client);
    const retirements = Promise.all([...this.#retirements].map(async (retire) => retire()));
    client.stop(reason);
    const warn = (message: string, cause: string) => (error: unknown) =>
      this.#log.warn(message, { reason: cause, error: errorMessage(error) });
    const closed = retirements
      .then(() => {}, warn('shared channel close failed', 'channel_close_error'))
      .then(() => client.close())
      .catch(warn('gateway close failed', 'sdk_close_error'))
      .finally(() => this.#closing.delete(closed));
    this.#closing.add(closed);
  }

  /** Returns a copy of the session, or undefined if it cannot be used. */
  #readCollaborationSession(): CollaborationSession | undefined {
    // The reader may ask for the connection itself.
    if (this.#isReadingCollaboration) return undefined;
    this.#isReadingCollaboration = true;
    try {
      const session = this.#collaboration?.();
      const isUsable =
        session?.token && Number.isFinite(session.expiresAt) && session.expiresAt > Date.now();
      return isUsable ? structuredClone(session) : undefined;
    } catch {
      return undefined;
    } finally {
      this.#isReadingCollaboration = false;
    }
  }

  #armExpiry(at: number): void {
    if (this.#expiry?.at === at) return;
    this.#clearExpiry();
    const delayMs = Math.min(Math.max(at - Date.now(), 1), longestTimerMs);
    const timer = setTimeout(() => {
      this.#expiry = undefined;
      this.#reconcile();
    }, delayMs);
    this.#expiry = { timer: timer.unref(), at };
  }

  #clearExpiry(): void {
    clearTimeout(this.#expiry?.timer);
    this.#expiry = undefined;
  }
}

/** Calls a service of the gateway over a client that was lent. Throws a `GatewayError` unless it answers with success. */
export function callGateway(
  client: DeviceGatewayClient,
  route: string,
  payload: Uint8Array,
  options?: { timeoutMs?: number; signal?: AbortSignal },
): Promise<{ status: number; payload: Buffer }> {
  return client.call(route, payload, options);
}
