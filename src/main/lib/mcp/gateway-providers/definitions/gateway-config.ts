import { CodedError } from '#shared/errors.ts';

/** A deployment of a connector gateway and of the authorisation server that belongs to it. */
export interface GatewayEnvironment {
  id: string;
  mcpOrigin: string;
  oauthOrigin: string;
  /** Lets a reviewer replace the account's gateway token, and names the endpoint that describes that account. */
  tokenOverride?: { envVar: string; identityEndpoint: string };
}

/** The exact endpoints and client of a published connector. */
export interface OAuthEndpointBinding {
  authorizationEndpoint: string;
  tokenEndpoint: string;
  clientId: string;
}

/** The rules that tie a connector and its stored token to one environment. */
export interface GatewayBoundary {
  clientId: string;
  /** If true, only the endpoints of `oauthEndpointBinding` may be used. */
  publishedHttpBindingRequired?: boolean;
  oauthEndpointBinding?: OAuthEndpointBinding;
  environments: readonly GatewayEnvironment[];
  /** Set once the configuration is bound to one environment. */
  environmentId?: string;
  /** An address matches a suffix if its host equals it or is a subdomain of it. */
  allowedMcpHostSuffixes: readonly string[];
  allowedOAuthHostSuffixes: readonly string[];
  /** Matches an endpoint's path. Group 1 is the part that identifies the environment, group 2 the endpoint's kind. */
  oauthEndpointPathPattern?: RegExp;
  /** The pattern that applied when stored tokens were issued, if it was another one. */
  storedOAuthEndpointPathPattern?: RegExp;
  /** The environment variable that may replace the account's gateway token. Empty if there is none. */
  acgTokenEnvVar?: string;
  acgTokenOverrideIdentityEndpoint?: string;
}

/** A header that a gateway expects with some requests. */
export interface CredentialSpecification {
  kind: 'nuvikwork-jwt' | 'provider-oauth' | 'agent-session' | (string & {});
  header: string;
  /** The header's value, in which `{value}` stands for the credential. By default it is the credential alone. */
  pattern?: string;
  /** The methods that cannot be sent without the credential. */
  requiredFor: readonly string[];
  /** By default, a request that lacks a required credential fails. "omit" sends it without the header. */
  onMissing?: 'fail' | 'omit';
}

/** Recognises one kind of authorisation failure. The texts are in lower case. */
export interface AuthErrorRule {
  kind: GatewayAuthErrorKind;
  dataErrCode?: string;
  jsonRpcCode?: number;
  messageIncludes?: string;
}

/** "provider" means that the user must authorise the provider again, "account" that the account was refused. */
export type GatewayAuthErrorKind = 'provider' | 'account';

interface GatewayRequestRules {
  credentials: readonly CredentialSpecification[];
  /** With "reauthorize", an expired provider token is never refreshed: the user authorises again. */
  tokenRefreshMode: 'reauthorize' | 'refresh';
  /** Says that the gateway wants to know which request of the user a call belongs to. */
  requestContext?: boolean;
}

/** What the product knows about one kind of connector gateway. */
export interface GatewayProfile extends GatewayBoundary, GatewayRequestRules {
  id: string;
  adapterHandlers: readonly string[];
  defaultAllowedMethods: readonly string[];
  authErrorRules: readonly AuthErrorRule[];
}

/** The effective configuration of one gateway connector. */
export interface GatewayConfig extends GatewayBoundary, GatewayRequestRules {
  profileId: string;
  /** The connector's MCP address at the gateway. */
  gatewayUrl: string;
  /** Empty if the connector names no endpoint. They are then discovered when the user signs in. */
  authorizationEndpoint: string;
  tokenEndpoint: string;
  requireProviderToken: boolean;
  allowedMethods: readonly string[];
  scope?: string;
}

/** The running configuration of a gateway connector is not the installed one. */
export class GatewayConfigurationError extends CodedError {
  readonly failureReason = 'gateway_config_unavailable';

  constructor(serverName: string) {
    super('IDENTITY_GATEWAY_CONFIG_INVALID', {
      message: `The gateway configuration of "${serverName}" is not available`,
    });
  }
}
