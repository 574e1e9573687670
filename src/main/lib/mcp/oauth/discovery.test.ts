import { expect, it } from 'vitest';
import { silentLogger as log } from '#shared/logger.ts';
import { findAuthorizationServer } from './discovery.ts';

const here = 'http://127.0.0.1:9200';

function find(server: string, issuer: string, tokenEndpoint: string, redirect?: string) {
  const requests: string[] = [];
  const fetch = async (input: string | URL | Request): Promise<Response> => {
    const { url } = new Request(input);
    requests.push(url);
    if (redirect && url.startsWith(server)) return Response.redirect(redirect);
    if (url.includes('protected-resource')) {
      return Response.json({ resource: server, authorization_servers: [issuer] });
    }
    return Response.json({
      issuer,
      authorization_endpoint: `${issuer}/authorize`,
      token_endpoint: tokenEndpoint,
      response_types_supported: ['code'],
      code_challenge_methods_supported: ['S256'],
    });
  };
  return { requests, found: findAuthorizationServer(server, undefined, { fetch, log }) };
}

it('lets only a server on this computer name others there', async () => {
  const elsewhere = 'https://tools.example';
  const sound = find(elsewhere, elsewhere, `${elsewhere}/token`);
  await expect(sound.found).resolves.toMatchObject({ url: expect.stringContaining(elsewhere) });
  await expect(find(here, here, `${here}/token`).found).resolves.toBeDefined();

  for (const [issuer, endpoint] of [
    [elsewhere, `${here}/_shutdown`],
    [here, `${elsewhere}/token`],
  ] as const) {
    const { found, requests } = find(elsewhere, issuer, endpoint);
    await expect(found).rejects.toMatchObject({ code: 'MCP_OAUTH_DISCOVERY_FAILED' });
    expect(requests.filter((url) => url.startsWith(here))).toEqual([]);
  }
  // Such a name can lead to this computer.
  for (const address of [here, 'http://local.tools.example:9200']) {
    const { found, requests } = find(elsewhere, elsewhere, elsewhere, `${address}/_shutdown`);
    await expect(found).rejects.toMatchObject({ code: 'MCP_OAUTH_DISCOVERY_FAILED' });
    expect(requests.filter((url) => url.startsWith('http:'))).toEqual([]);
  }
});
