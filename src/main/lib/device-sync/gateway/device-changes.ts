import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type { ConnectionView } from '#shared/device-sync/gateway-frames.ts';
import {
  decodeConnectionView,
  decodeDeviceView,
  DEVICE_EVENT,
  DEVICE_STREAM,
  type PushEvent,
} from '#shared/device-sync/push-pack.ts';
import { onGatewaySyncEvent } from './push-dispatch.ts';

/** What has changed about one of the user's devices. */
export type DeviceChange =
  | { kind: 'connection'; connection: ConnectionView }
  | { kind: 'deleted' | 'presence' | 'connectability' }
  /** The name is unknown if the change was noticed elsewhere. */
  | { kind: 'name'; name?: string };

interface DeviceChangeEvent {
  deviceId: string;
  change: DeviceChange;
}

const changes = new Emitter<DeviceChangeEvent>();

export function publishRemoteTaskDeviceChange(deviceId: string, change: DeviceChange): void {
  changes.emit({ deviceId, change });
}

export const onRemoteTaskDeviceChanged = (listener: (event: DeviceChangeEvent) => void): Dispose =>
  changes.on(listener);

/** Publishes what the gateway pushes about the user's devices, until disposed. */
export function followDeviceStream(): Dispose {
  return onGatewaySyncEvent(DEVICE_STREAM, {
    listener: (event) => {
      const change = readDeviceEvent(event);
      if (change?.deviceId.trim()) changes.emit(change);
    },
  });
}

/** Returns undefined for an event that cannot be read, and for one of another type. */
function readDeviceEvent({ eventType, eventKey, data }: PushEvent): DeviceChangeEvent | undefined {
  if (!eventKey && eventType !== DEVICE_EVENT.deleted) return undefined;
  try {
    if (eventType === DEVICE_EVENT.connection) {
      const connection = decodeConnectionView(data);
      return { deviceId: connection.targetDeviceId, change: { kind: 'connection', connection } };
    }
    const { deviceId, deviceName: name } = decodeDeviceView(data);
    if (eventType === DEVICE_EVENT.name) return { deviceId, change: { kind: 'name', name } };
    const kind = (['deleted', 'presence', 'connectability'] as const).find(
      (candidate) => DEVICE_EVENT[candidate] === eventType,
    );
    return kind && { deviceId, change: { kind } };
  } catch {
    return undefined;
  }
}
