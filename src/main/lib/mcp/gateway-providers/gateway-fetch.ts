import { sendWithRenewal } from '#main/auth/api/api-session.ts';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { isPreparingDirectory } from '../upstream/directory-preparation.ts';
import { extractJsonRpcMethods } from '../upstream/json-rpc-body.ts';
import { getUpstreamRequestContext } from '../upstream/request-context.ts';
import { classifyGatewayAuthError } from './auth-errors.ts';
import type { CredentialValue, GatewayCredentials, RequestPurpose } from './credentials.ts';
import type {
  CredentialSpecification,
  GatewayConfig,
  GatewayProfile,
} from './definitions/gateway-config.ts';
import type { GatewayProviderTokens } from './provider-tokens.ts';
import { observeMessages } from './response-messages.ts';

interface Methods {
  methods: ReadonlySet<string> | 'unknown';
  signal?: AbortSignal;
}

interface Deps {
  serverName: string;
  config: GatewayConfig;
  profile: Pick<GatewayProfile, 'authErrorRules'>;
  /** Throws unless the connector is still installed with `config`. Called before each handshake. */
  assertInstalled: () => void;
  credentials: Pick<GatewayCredentials, 'canPrepareGatewayToolDirectory' | 'resolveCredential'>;
  tokens: Pick<GatewayProviderTokens, 'captureAuthorization' | 'discardUnusableToken'>;
  /** Replaces an account token that the gateway has refused. */
  recoverAccountToken: (rejected: string, signal?: AbortSignal) => Promise<string | null>;
  /** Returns further headers for connectors that need them. */
  collectHeaders?: (request: Methods, account: CredentialValue) => Promise<Record<string, string>>;
  /** Called for each JSON-RPC message of the gateway. */
  onMessage?: (message: Record<string, unknown>) => void;
  fetch: NetworkFetch;
  log: CategoryLogger;
}

/**
 * Returns the fetch function of one gateway connector. It adds the credentials that the gateway wants, sends nothing
 * to any other address, and answers 401 itself while the user has not authorised the provider.
 */
export function buildGatewayFetch(deps: Deps): NetworkFetch {
  const { serverName, config, profile, tokens, fetch, log } = deps;
  const { origin } = new URL(config.gatewayUrl);
  return async (input, init) => {
    const address = new URL(input instanceof Request ? input.url : input);
    if (address.origin !== origin) throw new Error('The address is outside the connector gateway');
    const methods = extractJsonRpcMethods(init?.body, true);
    const signal = init?.signal ?? undefined;
    assertAllowed(config, methods);
    if (methods !== 'unknown' && methods.has('initialize')) deps.assertInstalled();

    const prepared = await prepareHeaders(deps, { methods, signal });
    if ('missing' in prepared) return refuse(prepared.missing);
    const snapshot = tokens.captureAuthorization(serverName);
    let isProviderRefused = false;
    const send = async (headers: Record<string, string>): Promise<Response> => {
      const all = new Headers(init?.headers);
      for (const [name, value] of Object.entries(headers)) all.set(name, value);
      // A redirect would repeat the credentials at whatever address it names.
      const response = await fetch(input, { ...init, headers: all, redirect: 'error' });
      return observeMessages(response, {
        onMessage: deps.onMessage,
        onError(error) {
          const kind = classifyGatewayAuthError(profile, error);
          if (kind === 'provider') {
            isProviderRefused = true;
            const reason = 'the gateway has refused the provider authorization';
            void tokens.discardUnusableToken(serverName, reason, snapshot);
          }
          return kind;
        },
      });
    };
    if (!prepared.account) return send(prepared.headers);
    const { specification, value } = prepared.account;
    const renew = async (): Promise<string | null> => {
      const recovered = isProviderRefused ? null : await deps.recoverAccountToken(value, signal);
      if (!recovered || recovered === value) return null;
      log.info('Retrying a gateway request with a new account token', { serverName });
      return recovered;
    };
    const sendAs = (token: string): Promise<Response> =>
      send({ ...prepared.headers, [specification.header]: format(specification, token) });
    return sendWithRenewal(value, sendAs, renew);
  };
}

interface Prepared {
  headers: Record<string, string>;
  /** The account's own credential, which can be renewed. */
  account?: { specification: CredentialSpecification; value: string };
}

async function prepareHeaders(
  { serverName, config, credentials, collectHeaders }: Deps,
  request: Methods,
): Promise<Prepared | { missing: string }> {
  const context = config.requestContext ? getUpstreamRequestContext() : {};
  const { methods, signal } = request;
  // A background listing only peeks at credentials. If they must be renewed first, it waits for them like a call.
  const isListing = methods !== 'unknown' && methods.has('tools/list') && isPreparingDirectory();
  const purpose: RequestPurpose =
    isListing && credentials.canPrepareGatewayToolDirectory(serverName, config)
      ? 'discovery'
      : 'call';
  const prepared: Prepared = { headers: {} };
  let account: CredentialValue = { value: null };
  for (const specification of config.credentials) {
    const { kind, header, requiredFor, onMissing } = specification;
    const credential = await credentials.resolveCredential(
      specification,
      config,
      context,
      serverName,
      purpose,
      signal,
    );
    const { value, source } = credential;
    if (kind === 'nuvikwork-jwt') account = credential;
    if (value) {
      prepared.headers[header] = format(specification, value);
      if (source === 'account') prepared.account = { specification, value };
    } else if (
      onMissing !== 'omit' &&
      methods !== 'unknown' &&
      requiredFor.some((method) => methods.has(method))
    ) {
      return { missing: kind };
    }
  }
  Object.assign(prepared.headers, await collectHeaders?.(request, account));
  return prepared;
}

/** The handshake is always allowed, because nothing works without it. */
function assertAllowed({ allowedMethods }: GatewayConfig, methods: Methods['methods']): void {
  if (methods === 'unknown') return;
  for (const method of methods) {
    if (method === 'initialize' || allowedMethods.includes(method)) continue;
    throw new Error(`The connector does not allow the method "${method}"`);
  }
}

function format({ pattern = '{value}' }: CredentialSpecification, value: string): string {
  return pattern.replace('{value}', () => value);
}

/** A 401 makes the pool ask the user to sign in. */
function refuse(kind: string): Response {
  return Response.json({ error: `${kind} credential required` }, { status: 401 });
}
