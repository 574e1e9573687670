import { isRecord } from '#shared/json.ts';
import type { WorkbenchAccess } from '#shared/workbenches/records.ts';
import type { GuestNetworkPolicy, GuestSecurityPolicy } from './types.ts';

const guestLimits: Readonly<GuestSecurityPolicy['resourceLimits']> = Object.freeze({
  startupTimeoutMs: 30_000,
  toolTimeoutMs: 60_000,
  memoryWarningMb: 512,
});

const hostName = /^[a-z\d.-]+$/;
/** One slash, then plain segments. Anything else could lead to another host or another path than the one shown. */
const apiPath = /^(?:\/[\w~-][\w.~-]*)+$/;
/** Whoever has the answers of these can act as the user anywhere. */
const credentialPath = /^\/auth\/|^\/models\/v\d+\/keys$|\/sso-tickets$/i;

/** Returns what code from outside may use. `declared` is the `mcp` object of a manifest. */
export function createGuestPolicy(declared: Record<string, unknown> = {}): GuestSecurityPolicy {
  const { apiPaths } = declared;
  return {
    resourceLimits: mergeResourceLimits(declared.resourceLimits),
    network: sanitizeNetworkPolicy(declared.network),
    apiPaths: listTexts(apiPaths).filter(
      (path) => apiPath.test(path) && !credentialPath.test(path),
    ),
  };
}

/**
 * Returns what the user decides about before code from outside is installed. It may also show the sites of
 * `allowedOrigins`, with the user signed in there.
 */
export function describeGuestAccess(
  policy: GuestSecurityPolicy | undefined,
  allowedOrigins: readonly string[] = [],
): WorkbenchAccess {
  const { network, apiPaths } = policy ?? createGuestPolicy();
  const hosts = [
    ...(network.allowedHosts ?? []),
    ...allowedOrigins.map((origin) => origin.replace(/^https:\/\//, '')),
  ];
  const servers = network.mode === 'system' ? ['*'] : [...new Set(hosts)];
  return { servers, apiPaths: [...apiPaths] };
}

/** Returns the declared network policy, or no network at all if there is none or it is malformed. */
export function sanitizeNetworkPolicy(value: unknown): GuestNetworkPolicy {
  const { mode, allowedHosts } = isRecord(value) ? value : {};
  if (mode === 'system') return { mode };
  if (mode !== 'allowlist') return { mode: 'none' };
  const hosts = listTexts(allowedHosts).map((host) => host.trim().toLowerCase());
  const valid = Array.from(new Set(hosts.filter((host) => hostName.test(host))));
  return valid.length > 0 ? { mode, allowedHosts: valid } : { mode: 'none' };
}

/** Returns the limits of every guest. A package cannot raise them. */
export function mergeResourceLimits(_declared?: unknown): GuestSecurityPolicy['resourceLimits'] {
  return { ...guestLimits };
}

function listTexts(value: unknown): string[] {
  return Array.isArray(value) ? value.filter((item) => typeof item === 'string') : [];
}
