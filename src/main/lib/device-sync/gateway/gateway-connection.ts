import type { GatewayDiscovery } from '#shared/profile/deployments.ts';
import type { DeviceGatewayClient } from './device-gateway-client.ts';

/** The gateway environment that a client was built for. */
export interface GatewayConnection {
  userId: string;
  orgId: string | null;
  appKey: string;
  role: string;
  discovery: GatewayDiscovery;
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
export interface GatewayConnectionOptions extends GatewayConnection {
  orgId: string;
  token: string;
  device: { deviceId: string; deviceName: string; platform: string; appVersion: string };
}
