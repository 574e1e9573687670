import { randomUUID } from 'node:crypto';
import path from 'node:path';
import * as z from 'zod';
import type { DeviceDescription, DeviceView } from '#shared/device-sync/gateway-frames.ts';
import { StateFile } from '../core/state-file.ts';

const deviceSchema = z.object({
  id: z.string(),
  identityId: z.string(),
  kind: z.enum(['computer', 'phone']),
  name: z.string(),
  platform: z.string(),
  connectable: z.boolean(),
  hidesFeedback: z.boolean().optional(),
  lastOnlineAt: z.number(),
  lastOfflineAt: z.number(),
  /** The sign-in under which a computer has registered. */
  signInId: z.string().optional(),
  /** Whether the name was given elsewhere and the computer does not know it yet. */
  isRenamed: z.boolean().optional(),
});
export type Device = z.infer<typeof deviceSchema>;

const stateSchema = z.object({
  devices: z.array(deviceSchema),
  /** Removed computers can register again only after another sign-in. */
  removed: z.array(z.object({ id: z.string(), identityId: z.string(), signInId: z.string() })),
});

const maxRemoved = 500;

/** Keeps the devices of each identity. */
export class DeviceStore {
  readonly #file: StateFile<z.infer<typeof stateSchema>>;

  constructor(folder: string) {
    this.#file = new StateFile({
      file: path.join(folder, 'devices.json'),
      schema: stateSchema,
      initial: () => ({ devices: [], removed: [] }),
    });
  }

  list(identityId: string): Device[] {
    return this.#file.read().devices.filter((device) => device.identityId === identityId);
  }

  find(identityId: string, id: string): Device | undefined {
    return this.list(identityId).find((device) => device.id === id);
  }

  /** Returns the computer's record, or undefined if the user has removed the computer since it signed in. */
  register(
    identityId: string,
    signInId: string,
    { id, name, platform, connectable, hidesFeedback }: DeviceDescription,
  ): Device | undefined {
    const { removed } = this.#file.read();
    const isRemoved = removed.some(
      (entry) => isSame(entry, { identityId, id }) && entry.signInId === signInId,
    );
    if (isRemoved) return undefined;
    const known = this.find(identityId, id);
    if (known?.kind === 'phone') return undefined;
    const isRenamed = known?.isRenamed === true && known.name !== name;
    return this.#put({
      id,
      identityId,
      kind: 'computer',
      name: isRenamed ? known.name : name,
      isRenamed,
      platform,
      connectable: connectable ?? known?.connectable ?? false,
      hidesFeedback,
      lastOnlineAt: Date.now(),
      lastOfflineAt: known?.lastOfflineAt ?? 0,
      signInId,
    });
  }

  addPhone(identityId: string, { name, platform }: Pick<Device, 'name' | 'platform'>): Device {
    return this.#put({
      id: `phone-${randomUUID()}`,
      identityId,
      kind: 'phone',
      name,
      platform,
      connectable: false,
      lastOnlineAt: 0,
      lastOfflineAt: 0,
    });
  }

  /** Returns the changed device, or undefined if there is none. */
  update(identityId: string, id: string, change: Partial<Device>): Device | undefined {
    const device = this.find(identityId, id);
    return device && this.#put({ ...device, ...change });
  }

  delete(identityId: string, id: string): void {
    const signInId = this.find(identityId, id)?.signInId;
    this.#file.update(({ devices, removed }) => ({
      devices: devices.filter((device) => !isSame(device, { identityId, id })),
      removed: signInId ? [...removed, { id, identityId, signInId }].slice(-maxRemoved) : removed,
    }));
  }

  #put(device: Device): Device {
    this.#file.update(({ devices, removed }) => {
      const isKnown = devices.some((other) => isSame(other, device));
      const changed = devices.map((other) => (isSame(other, device) ? device : other));
      return { devices: isKnown ? changed : [...devices, device], removed };
    });
    return device;
  }
}

type DeviceKey = Pick<Device, 'identityId' | 'id'>;

function isSame(a: DeviceKey, b: DeviceKey): boolean {
  return a.id === b.id && a.identityId === b.identityId;
}

export function toDeviceView(device: Device, isOnline: boolean): DeviceView {
  return {
    deviceId: device.id,
    deviceName: device.name,
    platform: device.platform,
    kind: device.kind,
    presence: isOnline ? 'online' : 'offline',
    lastOnlineAt: device.lastOnlineAt,
    lastOfflineAt: device.lastOfflineAt,
    connectable: device.connectable,
    hidesFeedback: device.hidesFeedback,
  };
}
