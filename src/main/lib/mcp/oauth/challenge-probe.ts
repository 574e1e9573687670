import {
  NETWORK_RUNTIME_ALLOW_PRIVATE_NETWORK,
  type NetworkFetch,
} from '#main/lib/network/request-options.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { buildNkUpstreamRequestHeaders } from '../upstream/request-headers.ts';

export interface UnauthorizedChallenge {
  /** The `WWW-Authenticate` header. */
  wwwAuthenticate?: string;
  bodySnippet?: string;
}

const snippetLength = 512;
const probeTimeoutMs = 15_000;

/** Returns how a server refuses a first request, or undefined if it does not ask for credentials. Never throws. */
export async function probeUnauthorizedChallenge(
  serverName: string,
  url: string,
  headers: Record<string, string>,
  { fetch, log }: { fetch: NetworkFetch; log: CategoryLogger },
  allowPrivateNetwork = false,
): Promise<UnauthorizedChallenge | undefined> {
  const clientInfo = { name: 'NuvikWork', version: '1.0.0' };
  const params = { protocolVersion: '2024-11-05', capabilities: {}, clientInfo };
  try {
    const response = await fetch(url, {
      method: 'POST',
      headers: buildNkUpstreamRequestHeaders({
        headers: {
          Accept: 'application/json, text/event-stream',
          ...headers,
          'Content-Type': 'application/json',
        },
      }),
      body: JSON.stringify({ jsonrpc: '2.0', method: 'initialize', params, id: 1 }),
      signal: AbortSignal.timeout(probeTimeoutMs),
      [NETWORK_RUNTIME_ALLOW_PRIVATE_NETWORK]: allowPrivateNetwork,
    });
    if (response.status !== 401) {
      await response.body?.cancel();
      return undefined;
    }
    const wwwAuthenticate = response.headers.get('www-authenticate') ?? undefined;
    const bodySnippet = (await readStart(response)) || undefined;
    log.info('Upstream 401 challenge captured', { serverName, wwwAuthenticate, bodySnippet });
    return { wwwAuthenticate, bodySnippet };
  } catch (error) {
    const fields = { serverName, error: errorMessage(error) };
    log.debug('Failed to probe upstream 401 challenge', fields);
    return undefined;
  }
}

async function readStart(response: Response): Promise<string> {
  let text = '';
  try {
    const decoder = new TextDecoder();
    for await (const chunk of response.body ?? []) {
      text += decoder.decode(chunk, { stream: true });
      if (text.length >= snippetLength) break;
    }
  } catch {
    // The status and the header are enough.
  }
  return text.slice(0, snippetLength);
}
