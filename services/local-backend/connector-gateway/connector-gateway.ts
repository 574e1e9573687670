import path from 'node:path';
import { text } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';
import { request } from 'undici';
import * as z from 'zod';
import { isRecord, parseJson } from '#shared/json.ts';
import { featureOrigins } from '#shared/profile/origins.ts';
import type { HubCategory } from '#shared/skill-hub/connector-records.ts';
import { type Call, formOf, HttpError, json, type Reply, type Route } from '../core/call.ts';
import { Connections } from '../core/connections.ts';
import { StateFile } from '../core/state-file.ts';
import type { Accounts } from '../sign-in/accounts.ts';
import type { HubConnector } from '../connector-market/hub-connector.ts';
import { type GatewayConnector, gatewayConnectorSchema } from './gateway-connector.ts';
import { toHubConnectors } from './hub-connectors.ts';

interface Options {
  accounts: Pick<Accounts, 'requireAccess'>;
  folder: string;
}

const mcpPath = '/connectors/:id/mcp';
const forwardedHeaders = [
  'accept',
  'content-type',
  'last-event-id',
  'mcp-protocol-version',
  'mcp-session-id',
  'x-composio-toolkits',
  'x-composio-user-id',
];
const returnedHeaders = ['cache-control', 'content-type', 'mcp-session-id'];
const providerHeader = 'x-provider-authorization';
const accountError = { code: -32_001, errCode: 'MCP_GATEWAY_ACCOUNT_AUTH_REQUIRED' };

/**
 * Forwards MCP requests to the servers listed in `connector-gateway.json`, with the token that the user has obtained
 * from the provider. It offers no connector of its own.
 */
export class ConnectorGateway {
  readonly #accounts: Options['accounts'];
  readonly #connectors: StateFile<GatewayConnector[]>;
  readonly #connections = new Connections();

  constructor({ accounts, folder }: Options) {
    this.#accounts = accounts;
    this.#connectors = new StateFile({
      file: path.join(folder, 'connector-gateway.json'),
      schema: z.array(gatewayConnectorSchema),
      initial: () => [],
    });
  }

  /** Returns the connectors as the market lists them. */
  readonly listHubConnectors = (category: HubCategory): HubConnector[] =>
    this.#connectors.read().flatMap((connector) => toHubConnectors(connector, category));

  get routes(): Route[] {
    const origins = [featureOrigins.mcp];
    const handle = (method: 'GET' | 'POST' | 'DELETE'): Route => ({
      method,
      path: mcpPath,
      origins,
      handle: (call) => this.#forward(method, call),
    });
    return [
      handle('POST'),
      handle('GET'),
      handle('DELETE'),
      {
        method: 'GET',
        path: '/connector-oauth/:id/authorize',
        isPage: true,
        handle: (call) => this.#redirectToProvider(call),
      },
      {
        method: 'POST',
        path: '/connector-oauth/:id/token',
        handle: (call) => this.#forwardTokenRequest(call),
      },
    ];
  }

  async #forward(method: 'GET' | 'POST' | 'DELETE', call: Call): Promise<Reply | undefined> {
    this.#requireAccount(call);
    const { upstream, headers: ownHeaders, oauth } = this.#find(call);
    const providerToken = call.headers[providerHeader];
    if (oauth && !providerToken && needsProvider(call)) {
      return refuse(call, -32_002, 'MCP_GATEWAY_PROVIDER_AUTH_REQUIRED');
    }
    const headers = {
      ...pick(call.headers, forwardedHeaders),
      ...ownHeaders,
      ...(oauth && providerToken && { authorization: String(providerToken) }),
    };
    const body = method === 'POST' ? call.body : undefined;
    const answer = await request(upstream, {
      method,
      headers,
      body,
      signal: call.signal,
      dispatcher: this.#connections.by(call, upstream),
    }).catch((error: unknown) => {
      if (call.signal.aborted) throw error;
      return undefined;
    });
    if (!answer) return json({ error: 'upstream_unavailable' }, 502);
    if (answer.statusCode === 401) {
      await answer.body.dump();
      return refuse(call, -32_002, 'MCP_GATEWAY_PROVIDER_TOKEN_INVALID');
    }
    call.response.writeHead(answer.statusCode, pick(answer.headers, returnedHeaders));
    await pipeline(answer.body, call.response);
    return undefined;
  }

  #redirectToProvider(call: Call): Reply {
    const { oauth } = this.#find(call);
    if (!oauth) return json({ error: 'not_found' }, 404);
    const location = new URL(oauth.authorizationUrl);
    for (const [name, value] of call.url.searchParams) location.searchParams.set(name, value);
    location.searchParams.set('client_id', oauth.clientId);
    return { status: 302, headers: { location: location.href } };
  }

  async #forwardTokenRequest(call: Call): Promise<Reply> {
    const { oauth } = this.#find(call);
    if (!oauth) return json({ error: 'not_found' }, 404);
    const form = formOf(call);
    form.set('client_id', oauth.clientId);
    if (oauth.clientSecret) form.set('client_secret', oauth.clientSecret);
    const answer = await request(oauth.tokenUrl, {
      method: 'POST',
      headers: {
        accept: 'application/json',
        'content-type': 'application/x-www-form-urlencoded',
      },
      body: form.toString(),
      signal: call.signal,
      dispatcher: this.#connections.by(call, oauth.tokenUrl),
    });
    return {
      status: answer.statusCode,
      headers: { 'content-type': 'application/json', 'cache-control': 'no-store' },
      body: await text(answer.body),
    };
  }

  #requireAccount(call: Call): void {
    try {
      this.#accounts.requireAccess(call);
    } catch (error) {
      if (!(error instanceof HttpError)) throw error;
      throw new HttpError(
        accountError.errCode,
        refuse(call, accountError.code, accountError.errCode, 401),
      );
    }
  }

  #find({ params }: Call): GatewayConnector {
    const connector = this.#connectors.read().find(({ id }) => id === params.id);
    if (!connector) throw new HttpError('NOT_FOUND', json({ error: 'unknown_connector' }, 404));
    return connector;
  }
}

/** The tools can be listed before the user has signed in at the provider. */
function needsProvider({ body }: Call): boolean {
  const message = parseJson(body.toString());
  return isRecord(message) && ['tools/call', 'resources/read'].includes(String(message.method));
}

function refuse({ body }: Call, code: number, errCode: string, status = 200): Reply {
  const message = parseJson(body.toString());
  const id = isRecord(message) ? (message.id ?? null) : null;
  const error = { code, message: 'Authorization required', data: { errCode } };
  return json({ jsonrpc: '2.0', id, error }, status);
}

function pick(
  headers: Readonly<Record<string, string | string[] | undefined>>,
  names: readonly string[],
): Record<string, string | string[]> {
  return Object.fromEntries(
    names.flatMap((name) => (headers[name] === undefined ? [] : [[name, headers[name]]])),
  );
}
