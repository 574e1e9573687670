import type { NetworkFetch } from '#main/lib/network/request-options.ts';

/** Creates the headers that authenticate a request to the product's own servers. */
export interface RequestSigning {
  enabled: boolean;
  createHeaders: () => Promise<Record<string, string>>;
}

const signingHeader = /^x-[a-z0-9-]+$/i;

/**
 * Returns a fetch that signs each request. If signing fails, the request is not sent and the cause is withheld,
 * because it may hold a secret.
 */
export function buildProfileSignedFetch({
  signing,
  transportFetch,
}: {
  signing?: RequestSigning;
  transportFetch: NetworkFetch;
}): NetworkFetch {
  if (!signing?.enabled) return transportFetch;
  return async (input, init) => {
    const request = input instanceof Request ? input : undefined;
    const address = input instanceof Request ? input.url : input.toString();
    const { protocol, username, password } = URL.canParse(address)
      ? new URL(address)
      : { protocol: '', username: '', password: '' };
    if (!/^https?:$/.test(protocol) || username || password) {
      throw new Error('Invalid signed MCP request URL');
    }
    const headers = new Headers(init?.headers ?? request?.headers);
    for (const [name, value] of await sign(signing)) headers.set(name, value);
    return transportFetch(input, { ...init, headers });
  };
}

async function sign({ createHeaders }: RequestSigning): Promise<[string, string][]> {
  const entries = Object.entries(await createHeaders().catch(() => ({})));
  const isSigned =
    entries.length > 0 &&
    entries.every(
      ([name, value]) => signingHeader.test(name) && typeof value === 'string' && value,
    );
  if (!isSigned) throw new Error('Profile MCP request signing failed');
  return entries;
}
