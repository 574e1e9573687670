import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import type { AuthManager } from '#main/auth/auth-manager.ts';
import { getServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import { getDeviceGateway } from '#main/lib/device-sync/gateway/current-gateway.ts';
import type { DeviceGateway } from '#main/lib/device-sync/gateway/device-gateway.ts';
import type { GatewayConnectionLease } from '#main/lib/device-sync/gateway/gateway-connection.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { LazyService } from '#main/lib/system/lifecycle/lazy-service.ts';
import { DeadlineError, withDeadline } from '#shared/async/deadline.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { OneShot } from '#shared/async/one-shot.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { readVoiceIdentity, type VoiceIdentityDeps } from './voice-identity.ts';
import { VoiceSyncClient, type VoiceSessionSnapshot } from './voice-sync-client.ts';

/** The connection that recognition tasks are bound to. An unchanged object means an unchanged connection. */
export interface VoiceSyncSnapshot extends Readonly<VoiceSessionSnapshot> {
  readonly client: VoiceSyncClient;
  readonly deviceId: string;
  readonly environment: string;
}

type StopReason = 'logout' | 'identity_changed' | 'gateway_changed' | 'gateway_terminated';

interface Deps extends VoiceIdentityDeps {
  accounts: VoiceIdentityDeps['accounts'] &
    Pick<AuthManager, 'onAuthContextChanged' | 'onLocalIdentityStatusChanged'>;
  gateway: Pick<
    DeviceGateway,
    | 'getGatewayConnectionLease'
    | 'getGatewayConnectionState'
    | 'isGatewaySdkAvailable'
    | 'onGatewayEvent'
    | 'requestConnection'
  >;
  /** Returns undefined if the deployment recognises no speech over the gateway. */
  getVoiceEnvironment: () => string | undefined;
  connectMs?: number;
  log: CategoryLogger;
}

interface Running {
  client: VoiceSyncClient;
  /** The key of the identity that the client was started for. */
  identity: string;
  hostLease: GatewayConnectionLease;
  environment: string;
  subscriptions: Dispose[];
}

const sameFields = ['client', 'uid', 'orgId', 'sid', 'connectionEpoch'] as const;

/**
 * Connects this computer to the recognition service, over the device gateway and for one identity. It starts with the first
 * recognition task, and ends with the identity or the gateway's connection.
 */
export class VoiceSync {
  readonly #deps: Deps;
  readonly #changed: Emitter;
  readonly #retired = new Set<VoiceSyncClient>();
  #running: Running | undefined;
  #stopObserving: Dispose | undefined;
  #generation = 0;
  #snapshot: VoiceSyncSnapshot | null = null;
  #terminalIdentity: string | undefined;
  #failureCode: 'VOICE_SYNC_GATEWAY_TERMINATED' | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#changed = new Emitter((error) =>
      deps.log.warn('A voice sync listener failed', { error: errorMessage(error) }),
    );
  }

  readonly onVoiceSyncChange = (listener: () => void): Dispose => this.#changed.on(listener);

  readonly getVoiceSyncSnapshot = (): VoiceSyncSnapshot | null => this.#snapshot;

  /** Returns whether the deployment can recognise speech in this way. */
  isAvailable(): boolean {
    const { gateway, getVoiceEnvironment } = this.#deps;
    return getVoiceEnvironment() !== undefined && gateway.isGatewaySdkAvailable();
  }

  /** Connects unless that has happened. Throws if there is no connection within a few seconds. */
  async start(): Promise<VoiceSyncSnapshot> {
    const { connectMs = 10_000 } = this.#deps;
    const current = this.refresh();
    if (current) return current;
    if (!this.#running) this.#startClient();
    const published = new OneShot<VoiceSyncSnapshot>();
    const check = (): void => {
      if (this.#snapshot) published.resolve(this.#snapshot);
      else if (!this.#running) published.reject(this.#unavailable());
    };
    const stopListening = this.onVoiceSyncChange(check);
    check();
    try {
      return await withDeadline(connectMs, () => published.promise, { what: 'Voice sync' });
    } catch (error) {
      throw error instanceof DeadlineError ? this.#unavailable() : error;
    } finally {
      stopListening();
    }
  }

  /** Compares the connection with the current identity and gateway, and returns what is left of it. */
  refresh(): VoiceSyncSnapshot | null {
    const running = this.#running;
    if (!running) return null;
    const { gateway } = this.#deps;
    if (readVoiceIdentity(this.#deps, false)?.key !== running.identity) {
      this.stopVoiceSync('identity_changed');
      return null;
    }
    const lease = gateway.getGatewayConnectionLease();
    if (!isSameHost(lease, running.hostLease)) {
      if (!lease && running.hostLease.client.getState() === 'terminated') this.#terminate(running);
      else this.stopVoiceSync('gateway_changed');
      return null;
    }
    const { client, environment } = running;
    const session = readVoiceIdentity(this.#deps) && client.getSessionSnapshot();
    const isConnected = session?.scope === 'sync-recovery';
    const { deviceId } = client;
    this.#publish(isConnected ? { ...session, client, deviceId, environment } : null);
    return this.#snapshot;
  }

  /** Follows what happens to the gateway's connection as long as this client runs. */
  observeHost(
    lease: GatewayConnectionLease,
    client: VoiceSyncClient,
    generation: number,
    identityKey: string,
  ): void {
    const { gateway } = this.#deps;
    this.#stopObserving?.();
    this.#stopObserving = gateway.onGatewayEvent((event) => {
      const running = this.#running;
      const isCurrent =
        generation === this.#generation &&
        running?.client === client &&
        running.hostLease === lease &&
        readVoiceIdentity(this.#deps, false)?.key === identityKey;
      if (!isCurrent) return;
      const current = gateway.getGatewayConnectionLease();
      // The next refresh deals with another host.
      if (current && !isSameHost(current, lease)) return;
      const states = [gateway.getGatewayConnectionState(), lease.client.getState()];
      if (event.kind === 'state') states.push(event.state);
      if (states.includes('terminated')) this.#terminate(running);
      else if (current) this.refresh();
    });
  }

  stopVoiceSync(reason: StopReason = 'logout'): void {
    this.#generation += 1;
    this.#stopObserving?.();
    this.#stopObserving = undefined;
    const running = this.#running;
    this.#running = undefined;
    const hadSnapshot = this.#snapshot !== null;
    this.#snapshot = null;
    if (running || hadSnapshot) this.#changed.emit();
    if (!running) return;
    const { client, subscriptions } = running;
    this.#retired.add(client);
    void client.closed.finally(() => this.#retired.delete(client));
    try {
      client.stop(reason);
    } catch (error) {
      const details = { code: 'VOICE_SYNC_STOP_FAILED', error: errorMessage(error) };
      this.#deps.log.warn('Voice Sync stop failed; awaiting close', details);
    }
    // The connection may end with the last request for it.
    disposeAll(subscriptions);
  }

  #startClient(): void {
    const { accounts, gateway, getVoiceEnvironment, log } = this.#deps;
    const environment = getVoiceEnvironment();
    const identity = readVoiceIdentity(this.#deps);
    if (!identity || environment === undefined || !gateway.isGatewaySdkAvailable())
      throw this.#unavailable();
    if (identity.key === this.#terminalIdentity) throw this.#unavailable();
    this.#terminalIdentity = undefined;
    this.#failureCode = undefined;
    const release = gateway.requestConnection();
    const hostLease = gateway.getGatewayConnectionLease();
    if (!hostLease) {
      release();
      throw this.#unavailable();
    }
    const client = new VoiceSyncClient({
      lease: hostLease,
      environment,
      onGatewayEvent: gateway.onGatewayEvent,
      onChanged: () => {
        if (this.#running?.client === client) this.refresh();
      },
      log,
    });
    const refresh = (): void => void this.refresh();
    const subscriptions = [
      release,
      accounts.onAuthContextChanged(({ reason }) => {
        if (reason === 'logout') this.stopVoiceSync('logout');
        else this.refresh();
      }),
      accounts.onLocalIdentityStatusChanged(refresh),
    ];
    this.#running = { client, identity: identity.key, hostLease, environment, subscriptions };
    this.#generation += 1;
    this.observeHost(hostLease, client, this.#generation, identity.key);
    client.start();
  }

  #terminate({ identity }: Running): void {
    this.#terminalIdentity = identity;
    this.stopVoiceSync('gateway_terminated');
    this.#failureCode = 'VOICE_SYNC_GATEWAY_TERMINATED';
  }

  #unavailable(): CodedError {
    return new CodedError(this.#failureCode ?? 'ASR_DEV_UNAVAILABLE');
  }

  #publish(candidate: VoiceSyncSnapshot | null): void {
    const current = this.#snapshot;
    const isSame =
      candidate === current ||
      (candidate && current && sameFields.every((field) => candidate[field] === current[field]));
    if (isSame) return;
    this.#snapshot = candidate && Object.freeze(candidate);
    this.#changed.emit();
  }
}

function isSameHost(lease: GatewayConnectionLease | null, other: GatewayConnectionLease): boolean {
  return lease?.client === other.client && lease.identity === other.identity;
}

const service = new LazyService(
  () =>
    new VoiceSync({
      accounts: getAuthManagerV2(),
      gateway: getDeviceGateway(),
      getEnvironment: () => getServiceEndpoints().getDeploymentEnvironment(),
      getVoiceEnvironment: () => {
        try {
          return getServiceEndpoints().getDeploymentServices()?.voiceSyncEnvironment;
        } catch {
          // The services do not match the sign-in. Nobody can be signed in then.
          return undefined;
        }
      },
      log: createCategoryLogger('VoiceSync'),
    }),
);

export const { get: getVoiceSync, follow: followVoiceSync } = service;
