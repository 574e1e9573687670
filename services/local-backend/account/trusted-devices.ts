import { randomUUID } from 'node:crypto';
import * as z from 'zod';
import { NOTIFICATION_EVENTS } from '#shared/account/server-notifications.ts';
import { parseJson } from '#shared/json.ts';
import { json, type Reply, type Route } from '../core/call.ts';
import type { NotificationService } from '../notification-center/notification-service.ts';
import type { Accounts } from '../sign-in/accounts.ts';
import type { Identity } from '../sign-in/identities.ts';
import type { AccountSettings, DeviceRequest } from './account-settings.ts';

interface TrustedDevicesDeps {
  accounts: Accounts;
  settings: AccountSettings;
  notifications: NotificationService;
}

const deviceSchema = z.object({
  client_device_id: z.string().min(1),
  device_name: z.string().default(''),
});

type Device = z.infer<typeof deviceSchema>;

/** Decides whether an organisation admits a device, and keeps the requests for approval. */
export class TrustedDevices {
  readonly #deps: TrustedDevicesDeps;

  constructor(deps: TrustedDevicesDeps) {
    this.#deps = deps;
  }

  get routes(): Route[] {
    const route = (name: string, respond: (identity: Identity, device: Device) => Reply): Route =>
      this.#deps.accounts.route(
        'POST',
        `/api/client/v1/trusted-devices/${name}`,
        (access, call) => {
          const device = deviceSchema.safeParse(parseJson(call.body.toString())).data;
          return device ? respond(access.identity, device) : json({ code: 'INVALID_DEVICE' }, 400);
        },
      );
    return [
      route('access-report', (identity, device) => this.#decide(identity, device)),
      route('requests', (identity, device) => this.#submit(identity, device)),
      route('requests/latest', (identity, device) =>
        json({ request: this.#requestOf(identity, device) ?? null }),
      ),
    ];
  }

  /** Decides the identity's pending requests and announces the results. */
  review(id: string, status: 'approved' | 'rejected', comment = ''): void {
    const { accounts, settings, notifications } = this.#deps;
    const userId = accounts.identities.find((identity) => identity.id === id)?.userId;
    if (!userId) throw new Error(`There is no identity ${id}`);
    const { deviceRequests } = settings.get(id);
    const pending = Object.values(deviceRequests).filter((request) => request.status === 'pending');
    const review = { status, review_comment: comment, reviewed_at: new Date().toISOString() };
    for (const request of pending) Object.assign(request, review);
    settings.update(id, { deviceRequests });
    for (const request of pending) {
      const param = JSON.stringify({ request_id: request.id, status });
      notifications.push(userId, { event_type: NOTIFICATION_EVENTS.deviceRequestResult, param });
    }
  }

  #decide(identity: Identity, device: Device): Reply {
    const { trustedDevices } = this.#deps.settings.get(identity.id);
    const isApproved = this.#requestOf(identity, device)?.status === 'approved';
    if (trustedDevices === 'all' || isApproved) return json({ result: 'allowed' });
    const can_request = trustedDevices === 'approved';
    return json({ result: 'denied', can_request, reason: 'device_not_trusted' });
  }

  #submit(identity: Identity, device: Device): Reply {
    const { settings } = this.#deps;
    const { trustedDevices, deviceRequests } = settings.get(identity.id);
    if (trustedDevices !== 'approved') return json({ code: 'REQUESTS_CLOSED' }, 403);
    const earlier = this.#requestOf(identity, device);
    if (earlier && earlier.status !== 'rejected') return json({ request: earlier });
    const request: DeviceRequest = {
      id: randomUUID(),
      device_name: device.device_name,
      status: 'pending',
      review_comment: '',
      reviewed_at: null,
      created_at: new Date().toISOString(),
    };
    settings.update(identity.id, {
      deviceRequests: { ...deviceRequests, [device.client_device_id]: request },
    });
    return json({ request });
  }

  #requestOf({ id }: Identity, device: Device): DeviceRequest | undefined {
    const { deviceRequests } = this.#deps.settings.get(id);
    return new Map(Object.entries(deviceRequests)).get(device.client_device_id);
  }
}
