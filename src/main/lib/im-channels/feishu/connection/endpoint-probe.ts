import { extractNetworkCause } from '../../framework/platform-adapter/network-cause.ts';
import type { FeishuAddresses } from '../api/addresses.ts';

const probeTimeoutMs = 10_000;

export type EndpointProbeResult =
  | { ok: true; status: number }
  | { ok: false; status: number; body: string }
  | { ok: false; connectionError: string };

/** Finds out whether the platform offers the application a long connection, and if not, why. */
export async function probeFeishuWsEndpoint({
  appId,
  appSecret,
  addresses,
  fetch = globalThis.fetch,
}: {
  appId: string;
  appSecret: string;
  addresses: Pick<FeishuAddresses, 'openPlatform'>;
  fetch?: typeof globalThis.fetch;
}): Promise<EndpointProbeResult> {
  try {
    const response = await fetch(`${addresses.openPlatform}/callback/ws/endpoint`, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json; charset=utf-8', locale: 'zh' },
      body: JSON.stringify({ AppID: appId, AppSecret: appSecret }),
      signal: AbortSignal.timeout(probeTimeoutMs),
    });
    const { ok, status } = response;
    const body = await response.text();
    return ok ? { ok, status } : { ok, status, body: body.slice(0, 500) };
  } catch (error) {
    return { ok: false, connectionError: extractNetworkCause(error) };
  }
}
