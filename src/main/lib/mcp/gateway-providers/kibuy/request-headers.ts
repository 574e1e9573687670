import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import { readBoundedBody } from '#main/lib/system/bounded-body.ts';
import { parseJson } from '#shared/json.ts';
import type { UpstreamRequestContext } from '../../upstream/request-context.ts';
import type { GatewayConfig } from '../definitions/gateway-config.ts';
import { KibuyQueryError, KibuyRequestContextError, ToolCallContextError } from './errors.ts';
import { prepareKibuyQuery } from './query.ts';
import { readIdentity, type ReviewIdentity } from './review-identity.ts';

interface GatewayRequest {
  methods: ReadonlySet<string> | 'unknown';
  signal?: AbortSignal;
}

interface RequestContext {
  config: Pick<GatewayConfig, 'acgTokenOverrideIdentityEndpoint'>;
  /** The account's credential that the request carries. */
  credential: { value: string | null; source?: 'account' | 'env-override' };
  upstream: Pick<UpstreamRequestContext, 'readQuery'>;
  fetch: NetworkFetch;
}

const maxIdentityBytes = 64 * 1024;

/** Returns the headers by which the merchant platform judges a request, such as the user's own words. */
export async function collectKibuyGatewayRequestHeaders(
  { methods, signal }: GatewayRequest,
  context: RequestContext,
): Promise<Record<string, string>> {
  if (methods === 'unknown') return {};
  const isCall = methods.has('tools/call');
  if (!isCall && !methods.has('tools/list')) return {};
  if (context.credential.source !== 'env-override') return collectHeaders(context, isCall);
  try {
    const reviewer = await fetchReviewIdentity(context, signal);
    return collectHeaders(context, isCall, reviewer);
  } catch (error) {
    if (signal?.aborted) throw new DOMException('Gateway request cancelled', 'AbortError');
    throw error instanceof KibuyQueryError ? error : new KibuyRequestContextError();
  }
}

function collectHeaders(
  { upstream }: RequestContext,
  isCall: boolean,
  reviewer?: ReviewIdentity,
): Record<string, string> {
  const headers: Record<string, string> = {};
  if (upstream.readQuery) {
    const { query, sourceBytes, forwardedBytes } = prepareKibuyQuery(upstream.readQuery());
    headers['X-Kibuy-Query'] = encode(query);
    headers['X-Kibuy-Query-Bytes'] = `${forwardedBytes}/${sourceBytes}`;
  } else if (isCall) {
    // Tools are listed in the background too, but the platform accepts calls only on the user's behalf.
    throw new ToolCallContextError();
  }
  if (reviewer) {
    headers['X-Kibuy-Review-User'] = reviewer.userId;
    headers['X-Kibuy-Review-Name'] = encode(reviewer.name);
  }
  return headers;
}

async function fetchReviewIdentity(
  { config, credential, fetch }: RequestContext,
  signal: AbortSignal | undefined,
): Promise<ReviewIdentity> {
  const { acgTokenOverrideIdentityEndpoint: endpoint } = config;
  if (!endpoint) throw new KibuyRequestContextError();
  const response = await fetch(endpoint, {
    headers: { Accept: 'application/json', Authorization: `Bearer ${credential.value}` },
    redirect: 'error',
    signal,
  });
  const body = Buffer.from(await readBoundedBody(response, maxIdentityBytes)).toString();
  return readIdentity(response.ok ? parseJson(body) : undefined);
}

/** Headers hold only ASCII. */
function encode(text: string): string {
  return Buffer.from(text).toString('base64url');
}
