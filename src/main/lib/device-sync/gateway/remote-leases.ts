import type { Dispose } from '#shared/async/disposable.ts';
import { CodedError } from '#shared/errors.ts';
import type { DeviceGatewayClient } from './device-gateway-client.ts';
import type { DeviceGateway } from './device-gateway.ts';
import type { GatewayConnectionLease } from './gateway-connection.ts';

/** Whether tasks may run elsewhere than on this computer. */
export interface RemotePolicy {
  /** False in an edition that works only locally. */
  areNonLocalSessionsEnabled: () => boolean;
  /** Undefined until the service has answered. */
  getRollout: () => boolean | undefined;
  onChanged: (listener: () => void) => Dispose;
}

/** The right to use the gateway for work with the user's other computers. */
export interface RemoteConnectionLease {
  owner: DeviceGatewayClient;
  identity: string;
  controllerDeviceId: string;
  /** False as soon as the connection, the identity or the policy has changed, and while the gateway is not connected. */
  isCurrent: () => boolean;
  /** Like `isCurrent`, but a lost connection that may return does not count. */
  isActive: () => boolean;
}

/** Grants the right to work with the user's other computers, as long as the gateway, the identity and the policy allow it. */
export class RemoteLeases {
  readonly #gateway: DeviceGateway;
  readonly #policy: RemotePolicy;
  #policyRevision = 0;

  constructor(gateway: DeviceGateway, policy: RemotePolicy) {
    this.#gateway = gateway;
    this.#policy = policy;
  }

  /** Ends all leases. */
  revokeAll(): void {
    this.#policyRevision += 1;
  }

  /** Throws unless the gateway is connected and work on other computers is allowed. */
  async acquire(): Promise<RemoteConnectionLease> {
    if (!this.#policy.areNonLocalSessionsEnabled())
      throw new CodedError('CAPABILITY_UNAVAILABLE', {
        message: 'Non-local sessions are disabled',
      });
    const revision = this.#policyRevision;
    const client = await this.#gateway.getGatewayClient();
    if (revision !== this.#policyRevision || !this.#policy.areNonLocalSessionsEnabled())
      throw stale('Remote session policy changed');
    const lease = this.#gateway.getGatewayConnectionLease();
    if (!client || client.unavailable || lease?.client !== client || client.getState() !== 'ready')
      throw new CodedError('NETWORK_UNAVAILABLE', { message: 'Gateway connection is not ready' });
    return this.#toRemoteLease(lease);
  }

  /** Returns a lease if there is a connection now. */
  find(): RemoteConnectionLease | undefined {
    const lease = this.#gateway.getGatewayConnectionLease();
    const remote = lease && this.#toRemoteLease(lease);
    return remote?.isCurrent() ? remote : undefined;
  }

  #toRemoteLease({ client, identity, deviceId }: GatewayConnectionLease): RemoteConnectionLease {
    const revision = this.#policyRevision;
    const isSameOwner = (): boolean => {
      if (revision !== this.#policyRevision || !this.#policy.areNonLocalSessionsEnabled())
        return false;
      const current = this.#gateway.getGatewayConnectionLease();
      return current?.client === client && current.identity === identity;
    };
    return {
      owner: client,
      identity,
      controllerDeviceId: deviceId,
      isCurrent: () => isSameOwner() && client.getState() === 'ready',
      isActive: () => isSameOwner() && !client.unavailable,
    };
  }
}

export function stale(message: string): CodedError {
  return new CodedError('REMOTE_CONNECTION_STALE', { message });
}
