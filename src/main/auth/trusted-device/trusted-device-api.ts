import * as z from 'zod';
import { malformed } from '#main/auth/account-records/envelope.ts';
import { type OpenApi, unwrapAdapterResponse, withAccessToken } from '#main/auth/api/open-api.ts';
import type { TrustedDeviceInfo } from '#main/lib/device/trusted-device-info.ts';
import type { TrustedDeviceRequestContext } from './request-context.ts';

const text = z.string().catch('');

const requestViewSchema = z
  .object({
    id: z.string(),
    status: text,
    locked: z.boolean().catch(false),
    review_comment: text,
    reviewed_by_name: text,
    reviewed_at: z.string().nullable().catch(null),
    created_at: text,
  })
  .transform((request) => ({
    id: request.id,
    status: request.status,
    /** True if the user may not ask again. */
    locked: request.locked,
    reviewComment: request.review_comment,
    reviewedByName: request.reviewed_by_name,
    reviewedAt: request.reviewed_at,
    createdAt: request.created_at,
  }));

export type TrustedDeviceRequestView = z.output<typeof requestViewSchema>;

/** The server's decision about the device. */
export interface AccessReport {
  result: string;
  canRequest: boolean;
  reason: string;
}

/** Returns null if the object has no id. */
export function parseRequestObject(object: unknown): TrustedDeviceRequestView | null {
  return requestViewSchema.safeParse(object).data ?? null;
}

/** The client of the organisation's device service. Every method throws if the sign-in changes meanwhile. */
export class TrustedDeviceApi {
  readonly #api: OpenApi;

  constructor({ api }: { api: OpenApi }) {
    this.#api = api;
  }

  async report(
    context: TrustedDeviceRequestContext,
    device: TrustedDeviceInfo,
  ): Promise<AccessReport> {
    const { result, can_request, reason } = await this.#post(context, 'access-report', device);
    return {
      result: text.parse(result),
      canRequest: can_request === true,
      reason: text.parse(reason),
    };
  }

  async submit(
    context: TrustedDeviceRequestContext,
    device: TrustedDeviceInfo,
  ): Promise<TrustedDeviceRequestView> {
    const view = parseRequestObject((await this.#post(context, 'requests', device)).request);
    if (!view) throw malformed('trusted device request is invalid');
    return view;
  }

  /** Returns the latest request for this device, or null if the server has none. */
  async read(
    context: TrustedDeviceRequestContext,
    deviceId: string,
  ): Promise<TrustedDeviceRequestView | null> {
    const device = { client_device_id: deviceId };
    return parseRequestObject((await this.#post(context, 'requests/latest', device)).request);
  }

  async #post(context: TrustedDeviceRequestContext, name: string, body: object) {
    const path = `/api/client/v1/trusted-devices/${name}`;
    const operation = `trustedDevice.${name}`;
    const response = await withAccessToken(context.manager, (token) => {
      context.assertCurrent();
      return this.#api.openApiJsonRequest({ operation, method: 'POST', path, token, body });
    });
    context.assertCurrent();
    return unwrapAdapterResponse(response);
  }
}
