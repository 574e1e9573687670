import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import { withDeadline } from '#shared/async/deadline.ts';
import { errorMessage } from '#shared/errors.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { parseRemoteOverrideEnvelope } from '../../profile-override/override-documents.ts';
import { readJsonAnswer } from '../../transport.ts';
import {
  createClientConfigSourceAuthorityKey,
  type FetchOptions,
  type FetchResult,
  type SourceContext,
  type SourceStrategy,
} from './source-strategy.ts';

const log = createCategoryLogger('ClientConfig');

const FETCH_TIMEOUT_MS = 10_000;
const PROFILE_OVERRIDE_AUTH_AUDIENCE = 'anonymous';
const sourceId = 'profile-override';

/** Creates the source that reads a whole profile override from the endpoint that the package names. */
export function createProfileOverrideClientConfigStrategy(endpoint: string): SourceStrategy {
  const authAudience = PROFILE_OVERRIDE_AUTH_AUDIENCE;
  return {
    id: sourceId,
    payloadKind: 'profile-override',
    resolveSourceAuthorityKey: () =>
      createClientConfigSourceAuthorityKey({ sourceId, endpoint, authAudience }),
    fetch: (context, options) => fetchProfileOverrideClientConfig(context, options, endpoint),
  };
}

async function fetchProfileOverrideClientConfig(
  { transport }: SourceContext,
  { serverVersion, signal }: FetchOptions,
  endpoint: string,
): Promise<FetchResult> {
  const request = { sinceVersion: serverVersion, schemaVersion: AppProfile.schemaVersion, signal };
  const result = await fetchRemoteOverride(endpoint, request, transport.fetch);
  if (result.kind !== 'ok') return result;
  const envelope = parseRemoteOverrideEnvelope(result.body);
  if (!envelope) return { kind: 'failed' };
  return { kind: 'ok', config: { ...envelope }, serverVersion: envelope.version };
}

type OverrideAnswer = { kind: 'ok'; body: unknown } | { kind: 'unchanged' } | { kind: 'failed' };

/**
 * Fetches the override without credentials. It can set hooks and certificates, and only TLS proves where it came
 * from, so it must come over HTTPS and without a redirect.
 */
async function fetchRemoteOverride(
  endpoint: string,
  request: { sinceVersion?: number; schemaVersion: number; signal: AbortSignal },
  fetch: NetworkFetch,
): Promise<OverrideAnswer> {
  const read = async (signal: AbortSignal): Promise<OverrideAnswer> => {
    const url = new URL(endpoint);
    if (url.protocol !== 'https:') throw new Error('The override endpoint must use HTTPS');
    if (request.sinceVersion) url.searchParams.set('sinceVersion', String(request.sinceVersion));
    url.searchParams.set('schemaVersion', String(request.schemaVersion));
    const headers = { Accept: 'application/json' };
    const response = await fetch(url, { headers, credentials: 'omit', redirect: 'manual', signal });
    if (response.ok) return { kind: 'ok', body: await readJsonAnswer(response) };
    await response.body?.cancel();
    if (response.status === 304) return { kind: 'unchanged' };
    log.warn('Override fetch got non-ok status', { status: response.status });
    return { kind: 'failed' };
  };
  try {
    return await withDeadline(FETCH_TIMEOUT_MS, read, { signal: request.signal });
  } catch (error) {
    log.warn('Override fetch failed', { error: errorMessage(error) });
    return { kind: 'failed' };
  }
}
