import { lookup } from 'node:dns';
import Agent from 'undici/lib/dispatcher/agent.js';
import { fetch as fetchWithAgent } from 'undici/lib/web/fetch/index.js';
import {
  isPublicWebAddress,
  publicLookup,
  refuseAddress,
} from '#platform/sandbox-network/public-address.ts';
import { NUVIK_VARIABLES } from '#shared/agent-engines/nuvik-code.ts';
import { type NetworkFetch, requestUrl, toPublicFetch } from '#main/lib/network/request-options.ts';

/** Returns the `fetch` for web pages, which reaches public servers only. In a sandbox, its proxy sees to that. */
export function createPageFetch(environment: NodeJS.ProcessEnv): NetworkFetch {
  if (environment[NUVIK_VARIABLES.guardedNetwork] === '1') return toPublicFetch(fetch);
  const dispatcher = new Agent({ connect: { lookup: publicLookup(lookup) } });
  return toPublicFetch(async (input, init) => {
    const url = requestUrl(input);
    if (!isPublicWebAddress(url.href)) throw refuseAddress(url.host);
    const options = { ...init, dispatcher } as Parameters<typeof fetchWithAgent>[1];
    return (await fetchWithAgent(url, options)) as unknown as Response;
  });
}
