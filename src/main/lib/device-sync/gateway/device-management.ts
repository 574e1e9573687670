import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { disposeAll, type Dispose } from '#shared/async/disposable.ts';
import {
  deviceListSchema,
  type DeviceView,
  GATEWAY_ROUTE,
  NAME_NOT_COMPLIANT,
} from '#shared/device-sync/gateway-frames.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import { followDeviceStream, onRemoteTaskDeviceChanged } from './device-changes.ts';
import type { DeviceGateway } from './device-gateway.ts';
import type { DeviceGatewayClient } from './device-gateway-client.ts';
import {
  fallbackDeviceDisplayName,
  getDeviceDisplayName,
  normalizeDeviceDisplayName,
  resolveDeviceDisplayName,
  setDeviceDisplayName,
} from './device-name.ts';
import { GatewayError } from './gateway-error.ts';

interface ServiceOptions {
  /** The client of the caller's lease. Without it, the current one is used. */
  cleanupClient?: DeviceGatewayClient;
  /** Throws once the caller no longer wants the answer. */
  assertIdentity?: () => void;
  signal?: AbortSignal;
}

const log = createCategoryLogger('Devices');

/** The service does not allow the name. */
class DeviceRenameRejectedError extends CodedError {
  constructor() {
    super('DEVICE_NAME_NOT_COMPLIANT');
  }
}

/** Manages the user's devices through the gateway. */
export class DeviceManagement {
  readonly #gateway: DeviceGateway;
  readonly #getUserId: () => string | undefined;

  constructor(options: { gateway: DeviceGateway; getUserId: () => string | undefined }) {
    this.#gateway = options.gateway;
    this.#getUserId = options.getUserId;
  }

  async list(options?: ServiceOptions): Promise<DeviceView[]> {
    const answer = await this.callDeviceService(GATEWAY_ROUTE.listDevices, {}, options);
    return deviceListSchema.parse(answer).devices;
  }

  async delete(deviceId: string, options?: ServiceOptions): Promise<void> {
    await this.callDeviceService(GATEWAY_ROUTE.deleteDevice, { device_id: deviceId }, options);
  }

  /** Gives this computer a name, or its own one again for null. Nothing is stored if the service refuses. */
  async renameCurrentDevice(
    userId: string,
    name: string | null,
  ): Promise<{ customName: string | null; displayName: string }> {
    if (!userId || userId !== this.#getUserId())
      throw new Error('device display name requires a signed-in account');
    const target = name === null ? fallbackDeviceDisplayName() : normalizeDeviceDisplayName(name);
    if (target === resolveDeviceDisplayName(userId))
      return { customName: getDeviceDisplayName(userId), displayName: target };
    try {
      await this.callDeviceService(GATEWAY_ROUTE.renameDevice, { name: target });
    } catch (error) {
      const isRefused = error instanceof GatewayError && error.upstreamCode === NAME_NOT_COMPLIANT;
      throw isRefused ? new DeviceRenameRejectedError() : error;
    }
    const customName = setDeviceDisplayName(userId, name);
    this.#gateway.refreshGatewayDeviceDisplayName(userId);
    return { customName, displayName: resolveDeviceDisplayName(userId) };
  }

  /** Takes over the name that the user gives this computer elsewhere, until disposed. */
  followDevices(): Dispose {
    const stops = [
      followDeviceStream(),
      onRemoteTaskDeviceChanged(({ deviceId, change }) => {
        const lease = this.#gateway.getGatewayConnectionLease();
        if (change.kind !== 'name' || !change.name || deviceId !== lease?.deviceId) return;
        const { userId } = lease.connection;
        if (change.name === resolveDeviceDisplayName(userId)) return;
        try {
          setDeviceDisplayName(userId, change.name);
          this.#gateway.refreshGatewayDeviceDisplayName(userId);
        } catch (error) {
          log.warn('Failed to take over the name of this computer', { error: errorMessage(error) });
        }
      }),
    ];
    return () => disposeAll(stops);
  }

  /** Calls the service that manages the user's devices, and returns its JSON answer. */
  async callDeviceService(
    route: string,
    request: object,
    { cleanupClient, assertIdentity = () => {}, signal }: ServiceOptions = {},
  ): Promise<unknown> {
    assertIdentity();
    const client = cleanupClient ?? (await this.#gateway.getGatewayClient());
    if (!client) throw new GatewayError('NOT_STARTED', 'The gateway is not in use');
    const { payload } = await client.call(route, Buffer.from(JSON.stringify(request)), { signal });
    assertIdentity();
    return parseJson(payload.toString());
  }
}
