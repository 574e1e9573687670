import { randomUUID } from 'node:crypto';
import { selectClientAuthMethod, startAuthorization } from '@modelcontextprotocol/client';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import { readBoundedBody } from '#main/lib/system/bounded-body.ts';
import { CodedError } from '#shared/errors.ts';
import { type AuthorizationServer, tokenEndpointOf } from './discovery.ts';
import type { VozudADiri } from './oauth-client.ts';
import type { McpOAuthToken } from './oauth-token.ts';

/** What identifies this application to an authorisation server. */
export type Registration = Pick<
  McpOAuthToken,
  'clientId' | 'clientSecret' | 'tokenEndpointAuthMethod'
>;

/** A client whose callback server listens, and its registration. */
export interface RegisteredClient {
  client: VozudADiri;
  callback: Awaited<ReturnType<VozudADiri['startServer']>>;
  registration: Registration;
}

interface Options {
  server: AuthorizationServer;
  /** The client id that the user has entered. */
  configuredId: string | undefined;
  /** The authorisation of the previous sign-in. */
  previous: McpOAuthToken | undefined;
  scope: string | undefined;
  createClient: (callbackPort?: number) => VozudADiri;
  fetch: NetworkFetch;
  signal: AbortSignal;
}

const preflightTimeoutMs = 10_000;
const maxPageBytes = 256 * 1024;

/**
 * Returns the client of the previous sign-in if the server still knows it, and registers a new one otherwise. The
 * caller closes it.
 */
export async function openRegisteredClient(options: Options): Promise<RegisteredClient> {
  const { configuredId, previous, server, createClient } = options;
  if (configuredId !== undefined) {
    const secret = previous?.clientId === configuredId ? previous.clientSecret : undefined;
    const client = createClient();
    const callback = await client.startServer();
    return { client, callback, registration: withAuthMethod(configuredId, secret, server) };
  }
  return (await reopenClient(options)) ?? registerClient(options);
}

async function reopenClient(options: Options): Promise<RegisteredClient | undefined> {
  const { server, previous, createClient, signal } = options;
  const { clientId, redirectUri, tokenEndpoint, clientSecret, tokenEndpointAuthMethod } =
    previous ?? {};
  const isSameServer = tokenEndpoint === tokenEndpointOf(server);
  if (!clientId || !redirectUri || !isSameServer) return undefined;
  const client = createClient(Number(new URL(redirectUri).port));
  try {
    const callback = await client.startServer();
    if (await isClientKnown(clientId, redirectUri, options)) {
      return {
        client,
        callback,
        registration: { clientId, clientSecret, tokenEndpointAuthMethod },
      };
    }
  } catch {
    // Another program has taken the port, and the server may accept only the registered one.
  }
  client.close();
  signal.throwIfAborted();
  return undefined;
}

async function registerClient({
  server,
  scope,
  createClient,
  signal,
}: Options): Promise<RegisteredClient> {
  if (server.metadata && !server.metadata.registration_endpoint) {
    throw new CodedError('MCP_OAUTH_CLIENT_INVALID', {
      message:
        'The server accepts no sign-in from new applications. Create an access token there, and enter ' +
        '"Bearer" and the token as the header "Authorization" in the connector\'s settings.',
    });
  }
  const client = createClient();
  try {
    const callback = await client.startServer();
    const { redirectUri } = client;
    const registered = await client.registerClientWithLegacyFallback({
      server,
      redirectUri,
      scope,
    });
    const { client_id: clientId, client_secret: clientSecret } = registered;
    const supported = server.metadata?.token_endpoint_auth_methods_supported ?? [];
    const tokenEndpointAuthMethod = selectClientAuthMethod(registered, supported);
    return { client, callback, registration: { clientId, clientSecret, tokenEndpointAuthMethod } };
  } catch (error) {
    client.close();
    signal.throwIfAborted();
    if (server.metadata) throw error;
    // A server without metadata may follow the first version of the protocol, but most have no sign-in at all.
    throw new CodedError('MCP_OAUTH_DISCOVERY_FAILED', {
      message: 'The server offers no sign-in. Check the access token in its settings.',
      cause: error,
    });
  }
}

function withAuthMethod(
  clientId: string,
  clientSecret: string | undefined,
  { metadata }: AuthorizationServer,
): Registration {
  const client = { client_id: clientId, client_secret: clientSecret };
  const supported = metadata?.token_endpoint_auth_methods_supported ?? [];
  return {
    clientId,
    clientSecret,
    tokenEndpointAuthMethod: selectClientAuthMethod(client, supported),
  };
}

/**
 * Returns false if the server refuses the client. It would tell only the user in the browser, who could do nothing
 * about it.
 */
async function isClientKnown(
  clientId: string,
  redirectUrl: string,
  { server, scope, fetch, signal }: Options,
): Promise<boolean> {
  const { authorizationUrl } = await startAuthorization(server.url, {
    metadata: server.metadata,
    clientInformation: { client_id: clientId },
    redirectUrl,
    scope,
    resource: server.resource,
    state: randomUUID(),
  });
  try {
    const response = await fetch(authorizationUrl, {
      redirect: 'manual',
      signal: AbortSignal.any([signal, AbortSignal.timeout(preflightTimeoutMs)]),
    });
    const isRefused = response.status >= 400 && response.status < 500;
    if (!isRefused) {
      await response.body?.cancel();
      return true;
    }
    const page = Buffer.from(await readBoundedBody(response, maxPageBytes)).toString('utf8');
    return !/client/i.test(page);
  } catch {
    // Without an answer, the registration is taken to be valid.
    return true;
  }
}
