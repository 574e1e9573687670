import { sha256Hex } from '#main/lib/system/digest.ts';
import { decodePercent } from '#shared/messages/mention-tokens.ts';
import type { NativeTracePolicy } from './types.ts';

export const tracePath = '/v1/traces';

/** The facts about the signed-in account by which its traces are kept apart. */
export interface TraceAccounts {
  getUser: () => { id: string; isBiz?: boolean; orgId?: string | null } | undefined;
  isIdentityCalibrated: () => boolean;
  getIdentityScopeStatus: () => { sessionGeneration: number; identityVersion: number | null };
  ensureFreshAccessToken: () => Promise<string | null | undefined>;
}

export type ExecutionIdentity = Readonly<
  | { state: 'organization'; userId: string; orgId: string }
  | { state: 'personal' | 'unknown'; userId: string }
  | { state: 'unknown'; userId?: undefined }
>;

export const UNKNOWN_EXECUTION_IDENTITY: ExecutionIdentity = Object.freeze({ state: 'unknown' });

/** Returns for whom turns run, as far as the account service has confirmed it. */
export function resolveExecutionIdentity(accounts: TraceAccounts | undefined): ExecutionIdentity {
  const user = accounts?.isIdentityCalibrated() ? accounts.getUser() : undefined;
  if (!user || !isValidId(user.id)) return UNKNOWN_EXECUTION_IDENTITY;
  const { id: userId, isBiz, orgId } = user;
  if (isBiz && isValidId(orgId)) return Object.freeze({ state: 'organization', userId, orgId });
  if (isBiz) return UNKNOWN_EXECUTION_IDENTITY;
  return Object.freeze({ state: isBiz === false ? 'personal' : 'unknown', userId });
}

export function executionIdentityScope(identity: ExecutionIdentity): string {
  const orgId = identity.state === 'organization' ? identity.orgId : null;
  return JSON.stringify([identity.state, identity.userId ?? null, orgId]);
}

/** The variables of the device that decide where traces go. */
export const traceVariableNames = [
  'OTEL_EXPORTER_OTLP_TRACES_ENDPOINT',
  /** Signs requests in to the named collector, as "name=value" pairs with commas between them. */
  'OTEL_EXPORTER_OTLP_TRACES_HEADERS',
  'DOVRI_DEV_STACK',
  'ENGINE_MAAS_MINT_STACK',
] as const;

export type TraceVariables = Partial<Record<(typeof traceVariableNames)[number], string>>;

export interface TraceEndpoint {
  url: string;
  source: 'OTEL_EXPORTER_OTLP_TRACES_ENDPOINT' | 'DOVRI_DEV_STACK' | 'ENGINE_MAAS_MINT_STACK';
}

/** Returns the collector that somebody has named. Without one, traces stay off. */
export function resolveAgentTraceEndpoint(
  variables: TraceVariables,
  getGatewayOrigin: () => string,
): TraceEndpoint | undefined {
  const source = (
    ['OTEL_EXPORTER_OTLP_TRACES_ENDPOINT', 'DOVRI_DEV_STACK', 'ENGINE_MAAS_MINT_STACK'] as const
  ).find((name) => variables[name]);
  if (!source) return undefined;
  const value = variables[source]!;
  const url =
    source === 'OTEL_EXPORTER_OTLP_TRACES_ENDPOINT'
      ? value
      : (URL.parse(tracePath, debugOrigin(value, getGatewayOrigin))?.href ?? '');
  return { url, source };
}

export interface TraceAuth {
  /** Changes whenever the requests are signed in differently. */
  identityKey: string;
  getHeaders: () => Promise<Record<string, string>>;
}

/** Returns how requests are signed in. Only the product's own gateway ever sees the account's token. */
export function resolveAuthBinding(
  { url, source }: TraceEndpoint,
  identity: ExecutionIdentity,
  options: { accounts: TraceAccounts; gatewayOrigin: string; headers?: string },
  onSkip: (reason: string) => void,
): TraceAuth | undefined {
  const { accounts, gatewayOrigin, headers = '' } = options;
  const { protocol, origin } = new URL(url);
  if (protocol !== 'https:' || origin !== new URL(gatewayOrigin).origin) {
    const isNamed = source === 'OTEL_EXPORTER_OTLP_TRACES_ENDPOINT';
    const own = isNamed ? parseHeaders(headers) : {};
    return { identityKey: sha256Hex(JSON.stringify(own)), getHeaders: async () => own };
  }
  if (identity.userId === undefined) {
    onSkip('account_unavailable');
    return undefined;
  }
  const scope = executionIdentityScope(identity);
  return {
    identityKey: sha256Hex(scope),
    async getHeaders() {
      const token = await accounts.ensureFreshAccessToken();
      // The user may have changed while the token was renewed.
      const isSame = executionIdentityScope(resolveExecutionIdentity(accounts)) === scope;
      if (!token || !isSame) throw new Error('The account is not available');
      return { authorization: `Bearer ${token}` };
    },
  };
}

export type TraceEnvironment =
  | { state: 'ready'; values: TraceVariables }
  /** The application has not started its services yet, or the device's file cannot be read. */
  | { state: 'unavailable' | 'unreadable'; values?: undefined };

/** What everything about a trace depends on. A change of any part needs a new runtime. */
export interface TraceScope {
  key: string;
  endpoint: TraceEndpoint;
  auth: TraceAuth;
  identity: ExecutionIdentity;
  policy: NativeTracePolicy;
  policyKey: string;
  dotEnv: TraceVariables;
}

export interface ScopeSources {
  accounts: TraceAccounts;
  getGatewayOrigin: () => string;
  getPolicy: () => NativeTracePolicy | undefined;
}

/** Returns the current scope, or undefined and the reason for which nothing is traced. */
export function resolveTraceScope(
  environment: TraceEnvironment,
  { accounts, getGatewayOrigin, getPolicy }: ScopeSources,
  onSkip: (reason: string) => void,
): TraceScope | undefined {
  const { values } = environment;
  if (!values) {
    onSkip(`environment_${environment.state}`);
    return undefined;
  }
  const endpoint = resolveAgentTraceEndpoint(values, getGatewayOrigin);
  if (!endpoint) {
    onSkip('endpoint_unnamed');
    return undefined;
  }
  if (!/^https?:$/.test(URL.parse(endpoint.url)?.protocol ?? '')) {
    onSkip('endpoint_invalid');
    return undefined;
  }
  const identity = resolveExecutionIdentity(accounts);
  const headers = values.OTEL_EXPORTER_OTLP_TRACES_HEADERS;
  const authOptions = { accounts, gatewayOrigin: getGatewayOrigin(), headers };
  const auth = resolveAuthBinding(endpoint, identity, authOptions, onSkip);
  if (!auth) return undefined;
  const policyKey = JSON.stringify(getPolicy() ?? {});
  const policy = JSON.parse(policyKey) as NativeTracePolicy;
  if (policy.enabled === false) {
    onSkip('policy_disabled');
    return undefined;
  }
  const parts = [endpoint.url, auth.identityKey, executionIdentityScope(identity), policyKey];
  return { key: parts.join('\0'), endpoint, auth, identity, policy, policyKey, dotEnv: values };
}

/** A stack name stands for a sub-domain of the gateway's host. */
function debugOrigin(stackOrDomain: string, getGatewayOrigin: () => string): string {
  if (stackOrDomain.includes('://')) return stackOrDomain;
  const isDomain = stackOrDomain.includes('.');
  return `https://${isDomain ? stackOrDomain : `${stackOrDomain}.${new URL(getGatewayOrigin()).host}`}`;
}

/** Reads headers in the form that the protocol's variables have: "name=value" pairs with commas between them. */
export function parseHeaders(text: string): Record<string, string> {
  const pairs = text.split(',').flatMap((pair) => {
    const [, name, value] = /^\s*([\w-]+)\s*=\s*(.*)/.exec(pair.trimEnd()) ?? [];
    return name && value ? [[name.toLowerCase(), decodePercent(value) ?? value]] : [];
  });
  return Object.fromEntries(pairs) as Record<string, string>;
}

function isValidId(id: string | null | undefined): id is string {
  return typeof id === 'string' && /^[\w.:@-]{1,128}$/.test(id);
}
