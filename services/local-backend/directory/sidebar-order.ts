import path from 'node:path';
import * as z from 'zod';
import { METADATA_STREAM } from '#shared/device-sync/metadata-api.ts';
import {
  SIDEBAR_ORDER_CHANGED,
  SIDEBAR_ORDER_PATH,
  type StoredSidebarOrder,
  storedSidebarOrderSchema,
} from '#shared/device-sync/sidebar-order.ts';
import { parseJson } from '#shared/json.ts';
import { json, type Route } from '../core/call.ts';
import { StateFile } from '../core/state-file.ts';
import type { DeviceService } from '../devices/device-service.ts';
import type { Accounts } from '../sign-in/accounts.ts';

interface Options {
  folder: string;
  accounts: Accounts;
  devices: Pick<DeviceService, 'push'>;
}

/** Keeps the manual order of each identity's sidebar, and tells the computers when it changes. */
export function createSidebarOrderRoutes({ folder, accounts, devices }: Options): Route[] {
  const orders = new StateFile<Record<string, StoredSidebarOrder>>({
    file: path.join(folder, 'sidebar-orders.json'),
    schema: z.record(z.string(), storedSidebarOrderSchema),
    initial: () => ({}),
  });
  return [
    accounts.route('GET', SIDEBAR_ORDER_PATH, ({ identity }) =>
      json(orders.read()[identity.id] ?? { revision: 0, order: {} }),
    ),
    accounts.route('PUT', SIDEBAR_ORDER_PATH, ({ identity }, { body }) => {
      const { data } = storedSidebarOrderSchema.safeParse(parseJson(body.toString()));
      if (!data) return json({ code: 'INVALID_REQUEST' }, 400);
      const known = orders.read()[identity.id]?.revision ?? 0;
      if (data.revision !== known) return json({ code: 'ORDER_CHANGED' }, 409);
      const revision = known + 1;
      const stored = { revision, order: data.order };
      orders.update((all) => ({ ...all, [identity.id]: stored }));
      const event = { eventType: SIDEBAR_ORDER_CHANGED, eventKey: String(revision) };
      devices.push(identity.id, [{ streamId: METADATA_STREAM, ...event, data: new Uint8Array() }]);
      return json(stored);
    }),
  ];
}
