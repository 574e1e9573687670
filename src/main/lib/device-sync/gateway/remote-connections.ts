import * as z from 'zod';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { untilAborted } from '#shared/async/abort.ts';
import { disposeAll, type Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import {
  type ConnectionView,
  connectionViewSchema,
  deviceIdSchema,
  type DeviceView,
  GATEWAY_ROUTE,
} from '#shared/device-sync/gateway-frames.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import { onRemoteTaskDeviceChanged, publishRemoteTaskDeviceChange } from './device-changes.ts';
import type { DeviceGateway } from './device-gateway.ts';
import type { DeviceGatewayClient } from './device-gateway-client.ts';
import type { DeviceManagement } from './device-management.ts';
import { GatewayError } from './gateway-error.ts';
import {
  type RemoteConnectionLease,
  RemoteLeases,
  type RemotePolicy,
  stale,
} from './remote-leases.ts';

const RECOVERY_BUDGET_MS = 15_000;
const DEVICE_LIST_WINDOW_MS = 60_000;
const BACKGROUND_DEVICE_LIST_QPM = 20;
const rehandshakeDelayMs = 30_000;

const log = createCategoryLogger('RemoteDevices');

/** Whoever waits for an answer. `assertCurrent` throws once that is no longer wanted. */
interface Caller {
  signal?: AbortSignal;
  assertCurrent: () => void;
}

interface Target {
  isEligible: boolean;
  isConnected: boolean;
  /** An attempt to connect has ended without an answer. */
  isUnresolved: boolean;
  isPending: boolean;
  connection?: Pick<ConnectionView, 'status' | 'updatedAt'>;
  handshakeTimeoutCount: number;
  rehandshakeReadyAt: number;
}

interface ControllerState {
  identityKey: string;
  owner: DeviceGatewayClient;
  targets: Map<string, Target>;
}

interface TargetDescription {
  targetDeviceId: string;
  eligible: boolean;
  connected: boolean;
  unresolved: boolean;
  disabled: boolean;
  handshakeTimeoutCount: number;
  rehandshakeReadyInMs: number;
}

interface Options {
  gateway: DeviceGateway;
  management: DeviceManagement;
  policy: RemotePolicy;
  /** Receives failed attempts to connect. */
  onError?: (error: unknown, deviceId: string) => void;
}

const connectAnswerSchema = z.object({ connection: connectionViewSchema });

/** Keeps this computer connected to the user's other computers that accept it. */
export class RemoteConnections {
  /** Emits the device whose connection has changed. */
  readonly changed = new Emitter<string>();
  readonly #options: Options;
  readonly #leases: RemoteLeases;
  readonly #stops: Dispose[];
  readonly #reads = new Map<string, { openedAt: number; count: number }>();
  #state: ControllerState | undefined;
  #isRefreshing = false;
  #isRefreshWanted = false;
  #retry: NodeJS.Timeout | undefined;
  #devices: DeviceView[] = [];

  constructor(options: Options) {
    this.#options = options;
    const { gateway, policy } = options;
    this.#leases = new RemoteLeases(gateway, policy);
    this.#stops = [
      policy.onChanged(() => {
        this.#leases.revokeAll();
        this.refreshRemoteConnections();
      }),
      gateway.onGatewayEvent((event) => {
        if (event.kind === 'registered') this.refreshRemoteConnections();
      }),
      onRemoteTaskDeviceChanged(({ change }) => {
        if (change.kind !== 'connection') return this.refreshRemoteConnections();
        const lease = this.#leases.find();
        if (lease) this.observeConnection(lease, change.connection);
      }),
    ];
    this.refreshRemoteConnections();
  }

  dispose(): void {
    disposeAll(this.#stops);
    clearTimeout(this.#retry);
    this.#leases.revokeAll();
    this.#state = undefined;
  }

  /** Returns the user's devices as they were last read. */
  get devices(): readonly DeviceView[] {
    return this.#leases.find() ? this.#devices : [];
  }

  /** Throws unless the gateway is connected and work on other computers is allowed. */
  acquireRemoteConnectionLease(): Promise<RemoteConnectionLease> {
    return this.#leases.acquire();
  }

  /** Takes over the list of devices, and connects to each computer that accepts it now and did not before. */
  observeDevices(lease: RemoteConnectionLease, devices: readonly DeviceView[]): void {
    if (!lease.isCurrent()) return;
    const { targets } = this.#getState(lease);
    const eligible = new Set(
      devices.filter((device) => isEligible(device, lease)).map(({ deviceId }) => deviceId),
    );
    for (const id of new Set([...targets.keys(), ...eligible])) {
      const target = getTarget(targets, id);
      const isNew = eligible.has(id) && !target.isEligible;
      target.isEligible = eligible.has(id);
      if (!target.isEligible) this.#noteConnected(id, target, false);
      if (isNew && target.connection?.status !== 'DISABLED') void this.#connect(lease, id);
    }
  }

  /** Takes over a change of a connection, unless a later one is known. */
  observeConnection(
    lease: RemoteConnectionLease,
    { controllerDeviceId, targetDeviceId, status, updatedAt }: ConnectionView,
  ): void {
    const isOurs = controllerDeviceId === lease.controllerDeviceId;
    const isValid = targetDeviceId.trim() !== '' && targetDeviceId !== controllerDeviceId;
    if (!lease.isCurrent() || !isOurs || !isValid) return;
    if (!['ACTIVE', 'DISABLED', 'DELETED'].includes(status)) return;
    const target = getTarget(this.#getState(lease).targets, targetDeviceId);
    const known = target.connection;
    if (known) {
      if (updatedAt < known.updatedAt) return;
      // Of two changes at the same time, the one that ends the connection holds.
      const isWeaker = status === known.status || status === 'ACTIVE';
      if (updatedAt === known.updatedAt && isWeaker) return;
    }
    target.connection = { status, updatedAt };
    this.#noteConnected(targetDeviceId, target, status === 'ACTIVE');
    if (status !== 'ACTIVE') target.isUnresolved = false;
    // Its next appearance in the list counts as new.
    if (status === 'DELETED') target.isEligible = false;
  }

  describeTargets(lease: RemoteConnectionLease, now = Date.now()): TargetDescription[] {
    if (!lease.isCurrent() || this.#state?.identityKey !== identityKeyOf(lease)) return [];
    return [...this.#state.targets].flatMap(([targetDeviceId, target]) => {
      const { isEligible: eligible, isConnected: connected, isUnresolved: unresolved } = target;
      const { handshakeTimeoutCount, rehandshakeReadyAt } = target;
      if (!eligible && !connected && !unresolved && !handshakeTimeoutCount) return [];
      return {
        targetDeviceId,
        eligible,
        connected,
        unresolved,
        disabled: target.connection?.status === 'DISABLED',
        handshakeTimeoutCount,
        rehandshakeReadyInMs: Math.max(0, rehandshakeReadyAt - now),
      };
    });
  }

  /**
   * Returns the connection to the computer that runs the tasks of a project. It stays current as long as both the gateway
   * and that computer accept it.
   */
  async captureRemoteProjectConnection(targetDeviceId: string): Promise<{
    controllerDeviceId: string;
    subscribe: (listener: () => void) => Dispose;
    isCurrent: () => boolean;
  }> {
    const lease = await this.acquireRemoteConnectionLease();
    const isCurrent = (): boolean =>
      lease.isCurrent() && this.#getState(lease).targets.get(targetDeviceId)?.isConnected === true;
    if (!isCurrent()) throw stale('Remote connection changed');
    const subscribe = (listener: () => void): Dispose =>
      this.changed.on((deviceId) => deviceId === targetDeviceId && listener());
    return { controllerDeviceId: lease.controllerDeviceId, subscribe, isCurrent };
  }

  /** Returns the state of the connections for a diagnostic package, or null without a gateway identity. */
  readRemoteConnectionCoordination(): TargetDescription[] | null {
    const lease = this.#leases.find();
    return lease ? this.describeTargets(lease) : null;
  }

  /** Reads the devices again. Calls during a read lead to one more. */
  refreshRemoteConnections(): void {
    if (!this.#options.policy.areNonLocalSessionsEnabled()) return;
    this.#isRefreshWanted = true;
    if (!this.#isRefreshing) void this.#refresh();
  }

  /** Removes a device of the user. Its access ends at once. */
  async deleteRemoteTaskDevice(
    deviceId: string,
    { signal, isCurrent = () => true }: { signal?: AbortSignal; isCurrent?: () => boolean } = {},
  ): Promise<void> {
    const isValid =
      deviceIdSchema.safeParse(deviceId).success && Buffer.byteLength(deviceId) <= 128;
    if (deviceId === 'web' || !isValid) throw new CodedError('REMOTE_DEVICE_ID_INVALID');
    const caller = {
      signal,
      assertCurrent: () => {
        signal?.throwIfAborted();
        if (!isCurrent()) throw stale('Remote device request expired');
      },
    };
    const lease = await waitForCaller(this.acquireRemoteConnectionLease(), caller);
    const assertIdentity = (): void => {
      caller.assertCurrent();
      if (!lease.isCurrent()) throw stale('Remote device request expired');
    };
    await this.#options.management.delete(deviceId, {
      cleanupClient: lease.owner,
      assertIdentity,
      signal,
    });
    publishRemoteTaskDeviceChange(deviceId, { kind: 'deleted' });
  }

  /** Counts a read of the device list that no user waits for. Throws if there were too many within a minute. */
  assertBackgroundDeviceListReserve(key: string, now = Date.now()): void {
    const known = this.#reads.get(key);
    const isOpen = known && now - known.openedAt < DEVICE_LIST_WINDOW_MS;
    const window = isOpen ? known : { openedAt: now, count: 0 };
    this.#reads.set(key, window);
    if (window.count >= BACKGROUND_DEVICE_LIST_QPM) {
      const retryAfterMs = window.openedAt + DEVICE_LIST_WINDOW_MS - now;
      log.warn('Background device list read rejected by local reserve', { retryAfterMs });
      const message = 'Background device list reserve exhausted';
      throw new GatewayError('REJECTED', message, { retryAfterMs });
    }
    window.count += 1;
  }

  async #refresh(): Promise<void> {
    this.#isRefreshing = true;
    while (this.#isRefreshWanted && this.#options.policy.areNonLocalSessionsEnabled()) {
      this.#isRefreshWanted = false;
      const lease = this.#leases.find();
      // Without a connection, the next registration asks again.
      if (lease) await this.#readDevices(lease);
    }
    this.#isRefreshing = false;
  }

  async #readDevices(lease: RemoteConnectionLease): Promise<void> {
    const { signal, dispose } = budget();
    try {
      this.assertBackgroundDeviceListReserve(lease.identity);
      const options = { cleanupClient: lease.owner, signal };
      const devices = await this.#options.management.list(options);
      if (!lease.isCurrent()) return;
      this.#devices = devices;
      this.observeDevices(lease, devices);
    } catch (error) {
      const details = { error: errorMessage(error) };
      log.warn('Failed to refresh remote device connections', details);
      const retryAfterMs = error instanceof GatewayError ? error.retryAfterMs : undefined;
      if (retryAfterMs !== undefined) this.#retryLater(retryAfterMs);
    } finally {
      dispose();
    }
  }

  #retryLater(delayMs: number): void {
    clearTimeout(this.#retry);
    this.#retry = setTimeout(() => this.refreshRemoteConnections(), delayMs).unref();
  }

  async #connect(lease: RemoteConnectionLease, targetDeviceId: string): Promise<void> {
    const state = this.#getState(lease);
    const target = getTarget(state.targets, targetDeviceId);
    if (target.isPending) return;
    const waitMs = target.rehandshakeReadyAt - Date.now();
    if (waitMs > 0) {
      target.isEligible = false;
      return this.#retryLater(waitMs);
    }
    target.isPending = true;
    const { signal, dispose } = budget();
    try {
      const request = { target_device_id: targetDeviceId };
      const options = { cleanupClient: lease.owner, signal };
      const { management } = this.#options;
      const answer = await management.callDeviceService(
        GATEWAY_ROUTE.connectDevice,
        request,
        options,
      );
      if (this.#state !== state) return;
      target.isUnresolved = false;
      target.handshakeTimeoutCount = 0;
      const { connection } = connectAnswerSchema.parse(answer);
      this.observeConnection(lease, connection);
      // The connection may be an earlier one, to a computer that has been off.
      this.#noteConnected(targetDeviceId, target, target.connection?.status === 'ACTIVE');
    } catch (error) {
      if (this.#state !== state) return;
      target.isEligible = false;
      if (signal.aborted) {
        target.isUnresolved = true;
        target.handshakeTimeoutCount += 1;
        target.rehandshakeReadyAt = Date.now() + rehandshakeDelayMs;
        this.#retryLater(rehandshakeDelayMs);
      }
      this.#options.onError?.(error, targetDeviceId);
    } finally {
      dispose();
      target.isPending = false;
    }
  }

  #noteConnected(deviceId: string, target: Target, isConnected: boolean): void {
    if (target.isConnected === isConnected) return;
    target.isConnected = isConnected;
    this.changed.emit(deviceId);
  }

  #getState(lease: RemoteConnectionLease): ControllerState {
    if (!lease.isCurrent()) throw stale('Remote connection changed');
    const identityKey = identityKeyOf(lease);
    const { owner } = lease;
    if (this.#state?.identityKey !== identityKey || this.#state.owner !== owner)
      this.#state = { identityKey, owner, targets: new Map() };
    return this.#state;
  }
}

function identityKeyOf({ identity, controllerDeviceId }: RemoteConnectionLease): string {
  return JSON.stringify([identity, controllerDeviceId]);
}

function isEligible(device: DeviceView, { controllerDeviceId }: RemoteConnectionLease): boolean {
  const { deviceId, kind, connectable, presence } = device;
  return (
    kind === 'computer' && connectable && presence === 'online' && deviceId !== controllerDeviceId
  );
}

function getTarget(targets: Map<string, Target>, id: string): Target {
  const target = targets.get(id) ?? {
    isEligible: false,
    isConnected: false,
    isUnresolved: false,
    isPending: false,
    handshakeTimeoutCount: 0,
    rehandshakeReadyAt: 0,
  };
  targets.set(id, target);
  return target;
}

/** Returns a signal that limits a request in time. */
function budget(milliseconds = RECOVERY_BUDGET_MS): { signal: AbortSignal; dispose: Dispose } {
  const request = new AbortController();
  const abort = (): void => request.abort(new CodedError('NETWORK_UNAVAILABLE'));
  const timer = setTimeout(abort, milliseconds);
  return { signal: request.signal, dispose: () => clearTimeout(timer) };
}

/** Returns the result of `work`. Throws the caller's own error if the caller has left meanwhile. */
async function waitForCaller<Value>(
  work: Promise<Value>,
  { signal, assertCurrent }: Caller,
): Promise<Value> {
  assertCurrent();
  try {
    const value = await untilAborted(work, signal);
    assertCurrent();
    return value;
  } catch (error) {
    assertCurrent();
    throw error;
  }
}
