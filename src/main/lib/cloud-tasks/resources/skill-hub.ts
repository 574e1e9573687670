import * as z from 'zod';
import { ApiHttpError } from '#main/auth/api/api-http-error.ts';
import type { CloudResourceSource } from '#shared/cloud-tasks/resources.ts';
import { skillHubPath } from '#shared/skill-hub/paths.ts';
import type { CloudTaskConfiguration } from '../connection/cloud-configuration.ts';
import type { CloudLease } from '../connection/cloud-context.ts';
import { CloudTaskError } from '../connection/cloud-task-error.ts';
import { type CloudTaskHttpRequest, requestCloudTaskHttp } from '../connection/cloud-task-http.ts';

/** The industry edition that the hub is read for. */
export interface ResourceIndustry {
  appMode: string;
  /** Returns false once the user has chosen another edition. */
  isCurrent: () => boolean;
}

/** What a request to the skill hub runs under. */
export interface CloudResourceContext {
  configuration: CloudTaskConfiguration | undefined;
  lease: CloudLease;
  /** For whom the hub is read. Members of an organisation do not see every connector. */
  user: { isBiz: boolean; orgId: string | null };
  signal: AbortSignal;
  industry?: ResourceIndustry;
  fetch?: typeof globalThis.fetch;
}

type Change = Pick<CloudTaskHttpRequest, 'method' | 'json'>;

const timeoutMs = 30_000;
const maxBytes = 2 * 1024 * 1024;
const namedSegments = ['installs', 'skills', 'connectors', 'expert-kits'];

/** Sends one request to the skill hub and returns the answer's body. */
export async function requestCloudResource(
  { configuration, lease, signal, industry, fetch }: CloudResourceContext,
  path: string,
  params?: CloudTaskHttpRequest['params'],
  change: Change = {},
): Promise<unknown> {
  const baseUrl = configuration?.resourceApiBaseUrl;
  if (!baseUrl || configuration.policy.resourceContract !== 'skill-hub-v1')
    throw new CloudTaskError('CAPABILITY_UNAVAILABLE');
  if (industry?.isCurrent() === false) throw new CloudTaskError('STALE_CONTEXT');
  const segment = path.split('/', 1)[0]!;
  const operation = namedSegments.includes(segment) ? `skill_hub_${segment}` : 'skill_hub';
  const request = {
    ...change,
    baseUrl,
    path: `${skillHubPath}/${path}`,
    params,
    headers: {
      Authorization: `Bearer ${lease.token}`,
      ...(industry && { 'X-NuvikWork-App-Mode': industry.appMode }),
    },
    signal,
    timeoutMs,
    maxBytes,
  };
  const { data } = await requestCloudTaskHttp('CloudTaskResources', operation, request, { fetch });
  return data;
}

/**
 * Returns a test of a connector's names. Throws `CAPABILITY_UNAVAILABLE` if nobody has said what the members of the
 * user's organisation may see.
 */
export function visibility({
  configuration,
  user: { isBiz, orgId },
}: Pick<CloudResourceContext, 'configuration' | 'user'>): (
  names: readonly (string | null | undefined)[],
) => boolean {
  if (!isBiz) return () => true;
  const hidden = configuration?.policy.connectorVisibilityByOrg ?? {};
  if (!orgId || !Object.hasOwn(hidden, orgId)) throw new CloudTaskError('CAPABILITY_UNAVAILABLE');
  const hiddenNames = new Set(hidden[orgId]!.map(normalize));
  hiddenNames.delete('');
  return (names) => !names.some((name) => hiddenNames.has(normalize(name ?? '')));
}

function normalize(name: string): string {
  return name.trim().toLowerCase();
}

/** Describes why the resources of one kind are not listed. */
export function sourceError(error: unknown): CloudResourceSource {
  if (error instanceof CloudTaskError && error.code === 'CAPABILITY_UNAVAILABLE')
    return { status: 'unsupported', generation: 0, errorCode: 'not-configured' };
  return { status: 'error', generation: 0, errorCode: errorCodeOf(error) };
}

function errorCodeOf(error: unknown): CloudResourceSource['errorCode'] {
  if (error instanceof ApiHttpError && [401, 403].includes(error.status))
    return 'permission-denied';
  const isProtocol = error instanceof z.ZodError || error instanceof CloudTaskError;
  return isProtocol ? 'protocol' : 'network';
}
