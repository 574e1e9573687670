import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { IdentityEncryptionProvider } from '../connectors/connector-encryption.ts';
import type { IdentityConnectorConfigStore } from '../connectors/connector-store.ts';
import { captureKibuyMcpOAuthRevision } from '../gateway-providers/kibuy/oauth-revision.ts';
import { ActiveOAuthFlows } from './active-flows.ts';
import { IdentityAuthTokens, type McpAuthTokens } from './auth-tokens.ts';
import { probeUnauthorizedChallenge } from './challenge-probe.ts';
import { ConnectorAuthorizations } from './connector-authorizations.ts';
import { IdentityConnectorCredentials } from './connector-credentials.ts';
import { ConnectorTokens } from './connector-tokens.ts';
import {
  bindOAuthIdentityTicket,
  IdentityOAuthBinding,
  type TicketSource,
} from './identity-binding.ts';
import { RemoteAuthorizer } from './remote-authorizer.ts';
import { SharedAuthTokens } from './shared-auth-tokens.ts';
import { formatOAuthError, oauthErrorName } from './token-errors.ts';

export interface AuthorizationDeps {
  getUserId: () => string | undefined;
  fetch: NetworkFetch;
  /** Shows the page in the user's browser. `signal` aborts when the sign-in is cancelled. */
  openSignInPage: (url: string, signal: AbortSignal) => Promise<void>;
  language: () => string;
  /** Finds the identity tickets that the product's own authorisation servers take. */
  findTicketSource?: (flow: { serverName: string }) => TicketSource | undefined;
  log: CategoryLogger;
}

/** The services that sign users in to connectors. */
export interface AuthorizationServices {
  authorizations: ConnectorAuthorizations;
  authTokens: McpAuthTokens;
  credentials: IdentityConnectorCredentials;
  flows: ActiveOAuthFlows;
  binding: IdentityOAuthBinding;
}

export function assembleAuthorizations(
  deps: AuthorizationDeps,
  {
    isIdentityMode,
    store,
    encryption,
  }: {
    isIdentityMode: boolean;
    store: IdentityConnectorConfigStore;
    encryption: IdentityEncryptionProvider;
  },
): AuthorizationServices {
  const { getUserId, fetch, log } = deps;
  const credentials = new IdentityConnectorCredentials({ encryption, log });
  const flows = new ActiveOAuthFlows({ log });
  const binding = new IdentityOAuthBinding({
    requireScope: () => (isIdentityMode ? requireChatIdentityScope() : undefined),
    store,
  });
  const remote = new RemoteAuthorizer({
    ...deps,
    credentials,
    flows,
    binding,
    tokens: new ConnectorTokens({
      credentials,
      store,
      flows,
      fetch,
      describeError: isIdentityMode ? oauthErrorName : formatOAuthError,
      log,
    }),
    bindTicket: (flow) =>
      bindOAuthIdentityTicket(
        getUserId(),
        {
          serverName: flow.serverName,
          signal: flow.controller.signal,
          isCurrent: () => flows.isActive(flow),
        },
        flow.identity,
        { ...deps, binding },
      ),
    trackRevision: (scope, record) => captureKibuyMcpOAuthRevision(scope, record, store),
    async probeChallenge({ name, config }) {
      const { url = '', headers = {} } = config;
      // The user has entered the address, so it may be one of the local network.
      const challenge = await probeUnauthorizedChallenge(name, url, headers, { fetch, log }, true);
      return challenge?.wwwAuthenticate;
    },
  });
  const authTokens = isIdentityMode
    ? new IdentityAuthTokens({ store, credentials, log })
    : new SharedAuthTokens({ encryption, getUserId, log });
  return {
    authorizations: new ConnectorAuthorizations({ credentials, remote }),
    authTokens,
    credentials,
    flows,
    binding,
  };
}
