import type { IncomingMessage, ServerResponse } from 'node:http';
import { text } from 'node:stream/consumers';
import type { TestContext } from 'vitest';
import { startServer } from '#test/http-servers.ts';
import { requireTestProgram } from '#test/programs.ts';

interface StoredModel {
  accountId: string;
  clientId: string;
  destroy(): Promise<void>;
}

interface GrantContext {
  oidc: { params: { grant_type?: string } };
}

/** The part of the published authorisation server that this helper uses. */
interface Provider {
  callback(): (request: IncomingMessage, response: ServerResponse) => void;
  on(event: string, listener: (context: GrantContext) => void): void;
  interactionDetails(
    request: IncomingMessage,
    response: ServerResponse,
  ): Promise<{ params: { client_id: string; resource: string } }>;
  interactionFinished(
    request: IncomingMessage,
    response: ServerResponse,
    result: object,
  ): Promise<void>;
  Client: { adapter: { destroy(id: string): Promise<void> } };
  AccessToken: { find(token: string): Promise<StoredModel | undefined> };
  Grant: new (owner: { accountId: string; clientId: string }) => {
    addOIDCScope(scope: string): void;
    addResourceScope(resource: string, scope: string): void;
    save(): Promise<string>;
  };
}

/**
 * Starts an MCP server that requires a sign-in at a published authorisation server, which lets everybody in. Refresh
 * tokens rotate, and the second use of one revokes the sign-in.
 */
export async function startOidcEchoServer(context: Pick<TestContext, 'skip'>) {
  const file = requireTestProgram('oidc-provider/lib/index.js', context);
  const { default: createProvider } = (await import(file)) as {
    default: new (issuer: string, configuration: object) => Provider;
  };
  const events: string[] = [];
  let hasOutage = false;
  let provider: Provider;
  let answerProvider: ReturnType<Provider['callback']>;

  const respond = async (request: IncomingMessage, response: ServerResponse): Promise<void> => {
    const { pathname } = new URL(request.url!, origin);
    const sendJson = (body: object, status = 200, headers = {}): void =>
      void response
        .writeHead(status, { 'content-type': 'application/json', ...headers })
        .end(JSON.stringify(body));
    if (pathname === '/.well-known/oauth-protected-resource/mcp') {
      sendJson({ resource, authorization_servers: [origin], scopes_supported: ['mcp'] });
    } else if (pathname.startsWith('/interaction/')) {
      const { params } = await provider.interactionDetails(request, response);
      const owner = { accountId: 'ann', clientId: params.client_id };
      const grant = new provider.Grant(owner);
      grant.addOIDCScope('openid offline_access mcp');
      grant.addResourceScope(resource, 'mcp');
      const consent = { grantId: await grant.save() };
      await provider.interactionFinished(request, response, { login: owner, consent });
    } else if (pathname === '/mcp') {
      const token = /^Bearer (.+)/.exec(request.headers.authorization ?? '')?.[1];
      const body = JSON.parse((await text(request)) || '{}');
      if (!token || !(await provider.AccessToken.find(token))) {
        sendJson({}, 401, { 'www-authenticate': 'Bearer error="invalid_token"' });
      } else if (request.method !== 'POST') sendJson({}, 405);
      else if (body.id === undefined) response.writeHead(202).end();
      else sendJson({ jsonrpc: '2.0', id: body.id, result: answerRpc(body) });
    } else if (hasOutage && pathname === '/token') sendJson({}, 503);
    else answerProvider(request, response);
  };
  const port = await startServer((request, response) => void respond(request, response));
  const origin = `http://127.0.0.1:${port}`;
  const resource = `${origin}/mcp`;
  provider = new createProvider(origin, {
    scopes: ['openid', 'offline_access', 'mcp'],
    clientDefaults: { id_token_signed_response_alg: 'RS256' },
    interactions: { url: (_: unknown, { uid }: { uid: string }) => `/interaction/${uid}` },
    issueRefreshToken: () => true,
    rotateRefreshToken: true,
    features: {
      devInteractions: { enabled: false },
      registration: { enabled: true },
      resourceIndicators: {
        enabled: true,
        getResourceServerInfo: () => ({ scope: 'mcp', accessTokenFormat: 'opaque' }),
      },
    },
  });
  answerProvider = provider.callback();
  provider.on('grant.success', ({ oidc }) => events.push(oidc.params.grant_type!));
  provider.on('grant.revoked', () => events.push('revoked'));
  provider.on('registration_create.success', () => events.push('registered'));
  return {
    url: resource,
    /** The registrations, the successful grants by their type, and the revocations. */
    events,
    /** Makes the server refuse the access token from now on. */
    expire: async (token: string): Promise<void> =>
      (await provider.AccessToken.find(token))?.destroy(),
    forgetClient: (id: string) => provider.Client.adapter.destroy(id),
    /** Makes the token endpoint unavailable, or available again. */
    setOutage: (isOut: boolean) => (hasOutage = isOut),
  };
}

function answerRpc({ method, params }: { method: string; params: Record<string, never> }): object {
  if (method === 'tools/list')
    return { tools: [{ name: 'echo', inputSchema: { type: 'object' } }] };
  if (method === 'tools/call') return { content: [{ type: 'text', text: 'said' }] };
  const { protocolVersion } = params;
  return { protocolVersion, capabilities: { tools: {} }, serverInfo: { name: 'o', version: '1' } };
}
