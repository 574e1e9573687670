import { randomUUID } from 'node:crypto';
import { SPACE_STREAM, type SpacePush } from '#shared/spaces/conversation.ts';
import type { DeviceService } from '../devices/device-service.ts';
import type { SpaceChange, SpaceService } from '../spaces/space-service.ts';

interface Options {
  devices: Pick<DeviceService, 'list' | 'push'>;
  spaces: Pick<SpaceService, 'listMembers' | 'changed'>;
}

/** Tells the computers of a space's members what has changed. Who is a member is read anew for each push. */
export class SpacePushes {
  readonly #devices: Options['devices'];
  readonly #spaces: Options['spaces'];

  constructor({ devices, spaces }: Options) {
    this.#devices = devices;
    this.#spaces = spaces;
    spaces.changed.on((change) => this.#announce(change));
  }

  /** Reaches the computers that are online. The others read everything when they return. */
  send(push: SpacePush): void {
    for (const { identityId } of this.#spaces.listMembers(push.spaceId))
      for (const { deviceId, kind, presence } of this.#devices.list(identityId))
        if (kind === 'computer' && presence === 'online') this.#push(identityId, push, deviceId);
  }

  #announce({ spaceId, change, removed = [] }: SpaceChange): void {
    // This is the last that they hear of the space, so it also waits for computers that are off.
    for (const identityId of removed)
      this.#push(identityId, { type: 'space', spaceId, change: 'removed' });
    if (change !== 'removed') this.send({ type: 'space', spaceId, change });
  }

  #push(identityId: string, push: SpacePush, deviceId?: string): void {
    const event = {
      streamId: SPACE_STREAM,
      eventType: push.type,
      // Computers recognise a repeated delivery by its key.
      eventKey: randomUUID(),
      data: Buffer.from(JSON.stringify(push)),
    };
    this.#devices.push(identityId, [event], deviceId);
  }
}
