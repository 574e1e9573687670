import { randomBytes } from 'node:crypto';
import {
  computeScopeUnion,
  extractWWWAuthenticateParams,
  startAuthorization,
} from '@modelcontextprotocol/client';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { renderResultPage } from '#main/auth/sign-in/result-page.ts';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import { untilAborted } from '#shared/async/abort.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { CodedError } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ConnectorRecord } from '#shared/mcp/connector.ts';
import type { AuthorizationAttempt } from '../connectors/connector-auth.ts';
import type { ActiveOAuthFlow, ActiveOAuthFlows } from './active-flows.ts';
import { openRegisteredClient, type RegisteredClient } from './client-registration.ts';
import type { IdentityConnectorCredentials } from './connector-credentials.ts';
import { tokenBindingOf, withoutClient } from './connector-tokens.ts';
import { type AuthorizationServer, findAuthorizationServer, tokenEndpointOf } from './discovery.ts';
import {
  type IdentityOAuthBinding,
  oauthFlowTimeoutMs,
  type RevisionTracker,
} from './identity-binding.ts';
import { VozudADiri } from './oauth-client.ts';
import type { McpOAuthToken } from './oauth-token.ts';
import { isClientForgotten } from './token-errors.ts';
import { isSecureEndpoint, type TicketReader } from './token-redirects.ts';

export interface OAuthFlowDeps {
  credentials: IdentityConnectorCredentials;
  flows: ActiveOAuthFlows;
  binding: IdentityOAuthBinding;
  fetch: NetworkFetch;
  /** Shows the page in the user's browser. `signal` aborts when the sign-in is cancelled. */
  openSignInPage: (url: string, signal: AbortSignal) => Promise<void>;
  /** Returns the `WWW-Authenticate` header with which the server refuses a request without credentials. */
  probeChallenge: (record: ConnectorRecord) => Promise<string | undefined>;
  /** Returns how to get the identity tickets of a flow's token requests, if they take any. */
  bindTicket?: (flow: ActiveOAuthFlow) => (() => Promise<TicketReader>) | undefined;
  /** Follows a connector that changes its own configuration during the sign-in. */
  trackRevision?: (
    scope: LocalIdentityScope,
    record: ConnectorRecord,
  ) => (RevisionTracker & { release: Dispose }) | undefined;
  language: () => string;
  log: CategoryLogger;
}

interface SignInRequest {
  scope: LocalIdentityScope;
  record: ConnectorRecord;
  attempt: AuthorizationAttempt;
  /** The `WWW-Authenticate` header of the server's latest refusal. */
  challenge?: string;
  /** Set if the authorisation server is known, so that it need not be discovered. */
  server?: AuthorizationServer;
}

interface SignIn extends SignInRequest {
  flow: ActiveOAuthFlow;
  signal: AbortSignal;
  assertCurrent: () => void;
}

interface AuthorizationRequest extends Pick<RegisteredClient, 'callback' | 'client'> {
  server: AuthorizationServer;
  requestedScope: string | undefined;
  /** What is stored until there are tokens. */
  registration: McpOAuthToken;
}

/**
 * Signs the user in at a remote connector's authorisation server and stores the tokens. Nothing is stored once the
 * attempt is cancelled, the identity has left or the connector has changed.
 */
export async function runOAuthSignIn(deps: OAuthFlowDeps, request: SignInRequest): Promise<void> {
  const { binding, flows } = deps;
  const { scope, record, attempt } = request;
  const tracker = deps.trackRevision?.(scope, record);
  const identity = runWithChatIdentityScope(scope, () =>
    binding.captureIdentityOAuth(record.name, tracker),
  );
  const controller = new AbortController();
  const flow = { destination: 'connector', serverName: record.name, identity, controller };
  const timeout = AbortSignal.timeout(oauthFlowTimeoutMs);
  const signal = AbortSignal.any([attempt.signal, controller.signal, timeout]);
  const assertCurrent = (): void => {
    signal.throwIfAborted();
    attempt.assertCurrent();
    binding.assertIdentityOAuth(identity);
  };
  try {
    await flows.run(flow, () => signIn(deps, { ...request, flow, signal, assertCurrent }));
  } catch (error) {
    // The user has closed the page, and need not hear of it so much later.
    if (timeout.aborted) throw new CodedError('MCP_OAUTH_FLOW_STALE', { cause: error });
    throw error;
  } finally {
    tracker?.release();
  }
}

/** Runs the authorisation code grant with PKCE. */
async function signIn(deps: OAuthFlowDeps, flow: SignIn): Promise<void> {
  const { credentials, fetch } = deps;
  const { scope, record, signal, assertCurrent } = flow;
  const { config, connectorId } = record;
  const challenge = flow.challenge ?? (flow.server ? undefined : await deps.probeChallenge(record));
  const server = flow.server ?? (await findServer(deps, flow, challenge));
  assertCurrent();
  const binding = tokenBindingOf(config);
  const stored = credentials.get(scope, connectorId);
  const previous = stored?.binding === binding ? stored : undefined;
  const requestedScope = chooseScope(config.scope, server, challenge, previous);
  const opened = await openRegisteredClient({
    server,
    configuredId: server.clientId ?? config.oauthClientId,
    previous,
    scope: requestedScope,
    createClient: (callbackPort) => createClient(deps, flow, server, callbackPort),
    fetch,
    signal,
  });
  try {
    assertCurrent();
    const registration = toStoredRegistration(opened, server, binding);
    // A sign-in that the user gives up must not cost another registration. A valid token stays until then.
    if (!previous?.accessToken) credentials.set(scope, connectorId, registration);
    await requestTokens(deps, flow, { ...opened, server, requestedScope, registration });
  } catch (error) {
    const current = isClientForgotten(error) && credentials.get(scope, connectorId);
    if (current) credentials.set(scope, connectorId, withoutClient(current));
    throw error;
  } finally {
    opened.client.close();
  }
}

async function findServer(
  deps: OAuthFlowDeps,
  { record, signal }: SignIn,
  challenge: string | undefined,
): Promise<AuthorizationServer> {
  const { url = '', oauthBaseUrl = url } = record.config;
  if (!isSecureEndpoint(url)) {
    const message = 'The server must use https, because a sign-in is not protected otherwise';
    throw new CodedError('MCP_OAUTH_DISCOVERY_FAILED', { message });
  }
  return untilAborted(findAuthorizationServer(oauthBaseUrl, challenge, deps), signal);
}

function createClient(
  { bindTicket, fetch, log }: OAuthFlowDeps,
  { flow, record, signal }: SignIn,
  { resource }: AuthorizationServer,
  callbackPort: number | undefined,
): VozudADiri {
  const { url = '', oauthCallbackHost, oauthCallbackPath } = record.config;
  return new VozudADiri(
    {
      mcpBaseUrl: url,
      callbackHost: oauthCallbackHost,
      callbackPath: oauthCallbackPath,
      callbackPort,
      resource,
      prepareIdentityTicket: bindTicket?.(flow),
    },
    { onStatus: (status) => log.info(status, { serverName: record.name }) },
    { fetch, log, signal },
  );
}

function toStoredRegistration(
  { client, registration }: RegisteredClient,
  server: AuthorizationServer,
  binding: string,
): McpOAuthToken {
  return {
    ...registration,
    accessToken: '',
    binding,
    redirectUri: client.redirectUri,
    tokenEndpoint: tokenEndpointOf(server),
    authorizationEndpoint: server.metadata?.authorization_endpoint,
    registrationEndpoint: server.metadata?.registration_endpoint,
    resource: server.resource,
  };
}

/** Sends the user to the authorisation server, and stores the tokens that their consent gives. */
async function requestTokens(
  { credentials, openSignInPage, language }: OAuthFlowDeps,
  { scope, record, attempt, signal, assertCurrent }: SignIn,
  { client, callback, server, requestedScope, registration }: AuthorizationRequest,
): Promise<void> {
  const { clientId, clientSecret, tokenEndpointAuthMethod } = registration;
  const { redirectUri } = client;
  const state = randomBytes(32).toString('base64url');
  const { authorizationUrl, codeVerifier } = await startAuthorization(server.url, {
    metadata: server.metadata,
    clientInformation: { client_id: clientId },
    redirectUrl: redirectUri,
    scope: requestedScope,
    state,
    resource: server.resource,
  });
  assertCurrent();
  const answer = callback.waitForCode(state, server, signal);
  attempt.onWaitingForUser();
  const opening = openSignInPage(authorizationUrl.href, signal);
  // The page may stay open until the user has signed in, but if it cannot be opened, nobody will.
  const { readCode, respond } = await Promise.race([answer, opening.then(() => answer)]);
  try {
    const result = await client.exchangeCodeForTokens(
      tokenEndpointOf(server),
      readCode(),
      codeVerifier,
      clientId,
      redirectUri,
      clientSecret,
      tokenEndpointAuthMethod,
    );
    assertCurrent();
    const { accessToken, refreshToken, expiresAt, scope: grantedScope = requestedScope } = result;
    const tokens = { accessToken, refreshToken, expiresAt, scope: grantedScope };
    credentials.set(scope, record.connectorId, { ...registration, ...tokens });
    respond(renderResultPage(language()));
  } catch (error) {
    respond(renderResultPage(language(), { error }));
    throw error;
  }
}

/**
 * Returns the scope to ask for: the configured one, else what the server has asked for. A refresh token is requested
 * wherever the server makes that a scope of its own.
 */
function chooseScope(
  configured: string | string[] | undefined,
  { challengeScope, resourceScopes, metadata }: AuthorizationServer,
  challenge: string | undefined,
  previous: McpOAuthToken | undefined,
): string | undefined {
  const headers = challenge ? { 'www-authenticate': challenge } : undefined;
  const { error } = extractWWWAuthenticateParams(new Response(null, { headers }));
  // The server wants more than was granted. What was granted is still needed.
  const granted = error === 'insufficient_scope' ? previous?.scope : undefined;
  const wanted = configured === undefined ? challengeScope : [configured].flat().join(' ');
  const scope = computeScopeUnion(granted, wanted ?? resourceScopes?.join(' '));
  const offersOffline = metadata?.scopes_supported?.includes('offline_access');
  return scope && offersOffline ? computeScopeUnion(scope, 'offline_access') : scope;
}
