import { createHmac } from 'node:crypto';
import { getServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import { CodedError } from '#shared/errors.ts';
import { moderationGatewayAppKey } from '#shared/profile/product-identity.ts';

const requestTimeoutMs = 10_000;
const gatewayTimeOffsetMs = 8 * 60 * 60_000;

type ParameterValue = string | number | boolean | null | undefined;

export interface ModerationGatewayResult {
  /** Whether the status is one of 200 to 299. Only the body tells whether the method succeeded. */
  ok: boolean;
  status: number;
  body: string;
}

export class ModerationCredentialUnavailableError extends CodedError {
  constructor() {
    super('MODERATION_CREDENTIAL_UNAVAILABLE');
  }
}

interface Deps {
  /** Returns the gateway's address, which whoever deploys the product names. */
  getEndpoint: () => string | undefined;
  getAppSecret: () => string | undefined;
  fetch: NetworkFetch;
  now: () => number;
}

const defaultDeps: Deps = {
  getEndpoint: () => getServiceEndpoints().readVariable('NUVIKWORK_OPEN_GATEWAY_URL'),
  getAppSecret: () => getServiceEndpoints().readVariable('NUVIKWORK_OPEN_GATEWAY_SECRET'),
  fetch: (...request) => getNetworkRuntime().getFetch()(...request),
  now: Date.now,
};

/** Returns whether there is a gateway to call. */
export function isModerationGatewayConfigured({
  getEndpoint,
  getAppSecret,
}: Pick<Deps, 'getEndpoint' | 'getAppSecret'> = defaultDeps): boolean {
  return getEndpoint() !== undefined && getAppSecret() !== undefined;
}

/**
 * Calls a method of the open-platform gateway with a signed request. Throws `ModerationCredentialUnavailableError`
 * before anything is sent if this installation has no secret for it.
 */
export async function callModerationGateway(
  method: string,
  methodParameters: Readonly<Record<string, ParameterValue>> = {},
  deps: Partial<Deps> = {},
): Promise<ModerationGatewayResult> {
  const { getEndpoint, getAppSecret, fetch, now } = { ...defaultDeps, ...deps };
  const secret = getAppSecret();
  if (!secret) throw new ModerationCredentialUnavailableError();
  const endpoint = getEndpoint();
  if (!endpoint?.startsWith('https://')) {
    throw new Error('No https address is named for the open-platform gateway');
  }
  const parameters = {
    method,
    app_key: moderationGatewayAppKey,
    timestamp: formatTimestamp(now()),
    format: 'json',
    v: '2.0',
    sign_method: 'hmac-sha256',
    ...methodParameters,
  };
  const sent = Object.entries(parameters).flatMap(([name, value]) =>
    value === null || value === undefined || value === '' ? [] : [[name, String(value)] as const],
  );
  const form = new URLSearchParams(Object.fromEntries(sent));
  form.set('sign', signParameters(sent, secret));
  const response = await fetch(endpoint, {
    method: 'POST',
    headers: { 'Content-Type': 'application/x-www-form-urlencoded;charset=utf-8' },
    body: form.toString(),
    signal: AbortSignal.timeout(requestTimeoutMs),
  });
  return { ok: response.ok, status: response.status, body: await response.text() };
}

/** Signs the names and values in the order of the names, without separators. */
export function signParameters(
  parameters: readonly (readonly [name: string, value: string])[],
  secret: string,
): string {
  const text = parameters
    .toSorted(([one], [other]) => (one < other ? -1 : 1))
    .map((parameter) => parameter.join(''))
    .join('');
  return createHmac('sha256', secret).update(text).digest('hex').toUpperCase();
}

/** The gateway expects its local time, such as "2026-03-01 16:00:00". */
function formatTimestamp(now: number): string {
  return new Date(now + gatewayTimeOffsetMs).toISOString().slice(0, 19).replace('T', ' ');
}
