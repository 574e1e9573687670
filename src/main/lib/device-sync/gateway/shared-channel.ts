import { lstatSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import path from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { sha256Hex } from '#main/lib/system/digest.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { PushEvent } from '#shared/device-sync/push-pack.ts';
import { CodedError } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { ChannelInbox } from './channel-inbox.ts';
import type { DeviceGateway, GatewayConsumer } from './device-gateway.ts';
import type { GatewayConnectionLease } from './gateway-connection.ts';
import type { GatewayConnection } from './gateway-connection.ts';
import type { SharedChannelErrorCode } from './error-codes.ts';

/** The gateway environment that a consumer expects. */
export type ExpectedConnection = Omit<GatewayConnection, 'discovery'> & {
  discovery: Omit<GatewayConnection['discovery'], 'keyId'> & { keyId?: number };
};

type HostLease = Pick<GatewayConnectionLease, 'deviceId' | 'connection'>;

interface Entry {
  host: HostLease;
  trust: string;
  runtime: ChannelInbox;
}

interface Opening {
  promise: Promise<ChannelInbox>;
  retired: boolean;
}

/** A feature that reads streams of the gateway. */
interface Consumer {
  scope: GatewayConsumer;
  streams: readonly string[];
}

interface Deps {
  gateway: Pick<DeviceGateway, 'getGatewayConnectionLease' | 'onClientRetired'>;
  consumers: Readonly<Record<string, Consumer>>;
  getUserDataDirectory: () => string;
  getAuthRealm: () => string;
  getEnvironment: () => string;
  log: CategoryLogger;
}

interface SyncClientOptions {
  gatewayOptions: ExpectedConnection;
  /** An event that it fails to handle is delivered again. */
  onEvent: (event: PushEvent) => Promise<void>;
}

export interface SharedChannelSyncSdk {
  /** Delivers the consumer's events until disposed. */
  createChannelSyncClient: (options: SyncClientOptions) => Dispose;
}

export class SharedChannelConnectionError extends CodedError {
  constructor(code: SharedChannelErrorCode, cause?: unknown) {
    super(code, { cause });
  }
}

/** Throws unless the connection belongs to the expected identity and gateway environment. */
export function assertSharedChannelConnection(
  connection: ExpectedConnection | null | undefined,
  expected: ExpectedConnection,
): asserts connection is ExpectedConnection {
  if (!connection) throw new SharedChannelConnectionError('SYNC_GATEWAY_LOGIN_REQUIRED');
  const identityOf = ({ userId, orgId }: ExpectedConnection) => [userId, orgId || null];
  if (!isDeepStrictEqual(identityOf(connection), identityOf(expected)))
    throw new SharedChannelConnectionError('SYNC_GATEWAY_IDENTITY_MISMATCH');
  const environmentOf = (each: ExpectedConnection) => [each.appKey, each.role, trustOf(each)];
  if (!isDeepStrictEqual(environmentOf(connection), environmentOf(expected)))
    throw new SharedChannelConnectionError('SYNC_GATEWAY_ENVIRONMENT_MISMATCH');
}

/** Names the gateway that the connection trusts. */
function trustOf({ discovery }: Pick<ExpectedConnection, 'discovery'>): string {
  const { url, publicKeyB64, keyId = 1 } = discovery;
  return JSON.stringify([url, publicKeyB64, keyId]);
}

/** Holds the one inbox in which the events of all consumers wait. It belongs to an identity and a gateway environment. */
export class SharedChannel {
  readonly #deps: Deps;
  readonly #sdks = new Map<string, SharedChannelSyncSdk>();
  #entry: Entry | undefined;
  #opening: Opening | undefined;
  #closing: Promise<void> | undefined;
  /** Set for good once the inbox could not be closed, because its file may still be in use. */
  #hasCloseFailed = false;

  constructor(deps: Deps) {
    this.#deps = deps;
    deps.gateway.onClientRetired(() => this.retire());
  }

  /** Opens the inbox for the connection that the consumer uses. */
  async prepare(consumerId: string): Promise<void> {
    const { scope } = this.#consumer(consumerId);
    await this.#opening?.promise.catch(() => {});
    const lease = this.#deps.gateway.getGatewayConnectionLease(scope);
    if (!lease) throw new SharedChannelConnectionError('SYNC_GATEWAY_LOGIN_REQUIRED');
    const { deviceId, connection } = lease;
    const host = { deviceId, connection };
    if (this.#entry && !isDeepStrictEqual(this.#entry.host, host)) {
      await this.retire();
      // The identity may have changed again.
      return this.prepare(consumerId);
    }
    this.#assertUsable();
    if (this.#entry) return;
    await (this.#opening ?? this.#open(host)).promise;
  }

  /** Returns the inbox. Throws if it is not open or belongs to another identity or gateway. */
  resolveRuntime(
    connection: Pick<ExpectedConnection, 'discovery'>,
    scope: GatewayConsumer,
  ): ChannelInbox {
    this.#assertUsable();
    const lease = this.#deps.gateway.getGatewayConnectionLease(scope);
    if (!this.#entry) {
      throw new SharedChannelConnectionError(
        this.#opening ? 'SYNC_SHARED_CHANNEL_OPENING' : 'SYNC_SHARED_CHANNEL_NOT_PREPARED',
      );
    }
    const { host, trust, runtime } = this.#entry;
    const current = lease && { deviceId: lease.deviceId, connection: lease.connection };
    if (!isDeepStrictEqual(current, host) || trustOf(connection) !== trust)
      throw new SharedChannelConnectionError('SYNC_SHARED_CHANNEL_IDENTITY_MISMATCH');
    return runtime;
  }

  getSharedChannelSyncSdk(consumerId: string): SharedChannelSyncSdk {
    const known = this.#sdks.get(consumerId);
    if (known) return known;
    const { scope } = this.#consumer(consumerId);
    const sdk: SharedChannelSyncSdk = {
      createChannelSyncClient: ({ gatewayOptions, onEvent }) => {
        const lease = this.#deps.gateway.getGatewayConnectionLease(scope);
        assertSharedChannelConnection(lease?.connection, gatewayOptions);
        return this.resolveRuntime(gatewayOptions, scope).follow(consumerId, onEvent);
      },
    };
    this.#sdks.set(consumerId, sdk);
    return sdk;
  }

  /** Closes the inbox, or the one that is being opened. */
  retire(): Promise<void> {
    if (this.#closing) return this.#closing;
    const [entry, opening] = [this.#entry, this.#opening];
    if (!entry && !opening) return Promise.resolve();
    this.#entry = undefined;
    this.#opening = undefined;
    if (opening) opening.retired = true;
    this.#closing = this.#close(entry?.runtime ?? opening!.promise.catch(() => undefined)).finally(
      () => (this.#closing = undefined),
    );
    return this.#closing;
  }

  async createRuntime({ deviceId, connection }: HostLease): Promise<ChannelInbox> {
    const { getUserDataDirectory, getAuthRealm, getEnvironment, consumers, log } = this.#deps;
    const parent = path.join(getUserDataDirectory(), 'data', 'shared-channel-sync');
    const { userId, orgId } = connection;
    const owner = [getAuthRealm(), getEnvironment(), deviceId, userId, orgId, trustOf(connection)];
    const directory = path.join(parent, sha256Hex(JSON.stringify(owner)));
    for (const each of [parent, directory]) {
      await mkdir(each, { recursive: true, mode: 0o700 });
      assertStoragePath(each, 'directory');
    }
    const syncDbPath = path.join(directory, 'inbox.sqlite');
    assertStoragePath(syncDbPath, 'file');
    const streams = Object.entries(consumers).map(([id, consumer]) => [id, consumer.streams]);
    return new ChannelInbox({
      syncDbPath,
      consumers: Object.fromEntries(streams),
      onDiagnostic: log,
    });
  }

  #consumer(consumerId: string): Consumer {
    const consumer = this.#deps.consumers[consumerId];
    if (!consumer) throw new Error(`Unknown consumer of shared channels: ${consumerId}`);
    return consumer;
  }

  #assertUsable(): void {
    if (this.#hasCloseFailed)
      throw new SharedChannelConnectionError('SYNC_SHARED_CHANNEL_CLOSE_FAILED');
    if (this.#closing) throw new SharedChannelConnectionError('SYNC_SHARED_CHANNEL_CLOSING');
  }

  #open(host: HostLease): Opening {
    const promise = this.createRuntime(host);
    const opening: Opening = { promise, retired: false };
    this.#opening = opening;
    opening.promise = promise.then(
      (runtime) => {
        if (opening.retired) return runtime;
        this.#opening = undefined;
        this.#entry = { host, trust: trustOf(host.connection), runtime };
        return runtime;
      },
      (error: unknown) => {
        if (!opening.retired) this.#opening = undefined;
        throw error;
      },
    );
    return opening;
  }

  async #close(runtime: ChannelInbox | Promise<ChannelInbox | undefined>): Promise<void> {
    try {
      await (await runtime)?.close();
    } catch (error) {
      this.#hasCloseFailed = true;
      throw new SharedChannelConnectionError('SYNC_SHARED_CHANNEL_CLOSE_FAILED', error);
    }
  }
}

/** Throws for a link, through which the events would be written elsewhere. A file may be missing. */
function assertStoragePath(target: string, kind: 'directory' | 'file'): void {
  const facts = lstatSync(target, { throwIfNoEntry: false });
  const isExpected = kind === 'directory' ? facts?.isDirectory() : (facts?.isFile() ?? true);
  if (!isExpected) throw new Error(`Not a ${kind} for shared channels: ${target}`);
}
