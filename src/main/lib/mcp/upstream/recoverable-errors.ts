import { errorMessage } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import type { StoredServerConfig } from '#shared/mcp/server-config.ts';

/** The part of a client that decides how it recovers. */
interface RecoveringClient {
  readonly originalConfig?: StoredServerConfig;
  readonly runtimePolicy?: { readonly credentials?: string };
}

const networkCodes = new Set([
  'EAI_AGAIN',
  'ECONNABORTED',
  'ECONNREFUSED',
  'ECONNRESET',
  'EHOSTUNREACH',
  'ENETDOWN',
  'ENETUNREACH',
  'ENOTFOUND',
  'EPIPE',
  'ETIMEDOUT',
  'UND_ERR_BODY_TIMEOUT',
  'UND_ERR_CONNECT_TIMEOUT',
  'UND_ERR_HEADERS_TIMEOUT',
  'UND_ERR_SOCKET',
]);
const networkTexts = [
  'fetch failed',
  'sse error: typeerror: terminated',
  'terminated: other side closed',
  'socket hang up',
  'network error',
  'networkerror',
];
const sessionTexts = ['session not found', 'invalid session', 'session id', 'mcp-session-id'];
const uninitializedTexts = [
  'before initialization',
  'initialization was complete',
  'request before initialization',
  // A tool may say the same of something else, after it has done a part of its work.
  'server not initialized',
];
const expiredTexts = ['401', 'unauthorized', 'authentication required'];
const expiredTokenTexts = [
  ...expiredTexts,
  'invalid_token',
  'invalid access token',
  'access token expired',
];
const maxCauseDepth = 5;

/** Returns whether the network, and not the server, has failed. */
export function isRecoverableNetworkError(error: unknown): boolean {
  return (
    listErrorCodes(error).some((code) => networkCodes.has(code)) ||
    containsAny(errorMessage(error).toLowerCase(), networkTexts)
  );
}

/** Returns whether a provider can supply another token for the refused one. */
export function isRecoverableDynamicTokenError(client: RecoveringClient, error: unknown): boolean {
  const { url, authType } = client.originalConfig ?? {};
  const isDynamic = url !== undefined && authType === 'dynamic-token';
  return isDynamic && !hasOwnCredentials(client) && isRefusal(error, expiredTexts);
}

/** Returns whether a remote server has forgotten the session. Such a request was not executed. */
export function isRecoverableHttpSessionError(client: RecoveringClient, error: unknown): boolean {
  if (client.originalConfig?.url === undefined) return false;
  const text = errorTextOf(error);
  const code = errorCodeOf(error);
  const isNotFound = code === 404 || text.includes('404');
  return (
    (isNotFound && containsAny(text, sessionTexts)) ||
    containsAny(text, uninitializedTexts) ||
    (code === -32_602 && text.includes('invalid request parameters'))
  );
}

export function isRecoverableSseStreamError(client: RecoveringClient, error: unknown): boolean {
  const { url, type } = client.originalConfig ?? {};
  const isStream = url !== undefined && type === 'sse';
  const texts = ['sse error:', 'terminated: other side closed'];
  return isStream && containsAny(errorTextOf(error), texts);
}

/** Returns whether the refused token of the user's sign-in can be renewed. */
export function isRecoverableOAuthTokenError(
  client: RecoveringClient,
  error: unknown,
  token: { refreshToken?: string; clientId?: string } | undefined,
): boolean {
  const { url, authType, _tambloPellum, _customApiKey } = client.originalConfig ?? {};
  const usesSignIn =
    url !== undefined &&
    _tambloPellum === undefined &&
    _customApiKey === undefined &&
    authType !== 'dynamic-token' &&
    authType !== 'gateway-oauth' &&
    !hasOwnCredentials(client);
  return Boolean(
    usesSignIn && token?.refreshToken && token.clientId && isRefusal(error, expiredTokenTexts),
  );
}

/**
 * Says how to go on after a failed call: "repeat" it in a new session, because it was not executed, "reconnect" for the
 * next call, do that without showing a failure ("reconnect-silently"), or keep the connection.
 */
export function chooseRecovery(
  client: RecoveringClient,
  error: unknown,
): 'keep' | 'reconnect' | 'reconnect-silently' | 'repeat' {
  if (isRecoverableHttpSessionError(client, error)) return 'repeat';
  const { url, authType } = client.originalConfig ?? {};
  const isNetworkFailure =
    url !== undefined &&
    (isRecoverableNetworkError(error) || isRecoverableSseStreamError(client, error));
  // Its provider supplies the credentials afresh with each connection, so the next one is likely to work.
  if (authType === 'dynamic-token') {
    const isRecoverable = isNetworkFailure || isRecoverableDynamicTokenError(client, error);
    return isRecoverable ? 'reconnect-silently' : 'keep';
  }
  return isNetworkFailure ? 'reconnect' : 'keep';
}

function hasOwnCredentials({ runtimePolicy }: RecoveringClient): boolean {
  return runtimePolicy?.credentials === 'configuration';
}

function isRefusal(error: unknown, texts: readonly string[]): boolean {
  return Number(errorCodeOf(error)) === 401 || containsAny(errorTextOf(error), texts);
}

function containsAny(text: string, parts: readonly string[]): boolean {
  return parts.some((part) => text.includes(part));
}

function errorTextOf(error: unknown): string {
  const { data, cause }: Record<string, unknown> = isRecord(error) ? error : {};
  return [errorMessage(error), data, isRecord(cause) ? cause.message : undefined]
    .filter((part) => typeof part === 'string')
    .join(' ')
    .toLowerCase();
}

function errorCodeOf(error: unknown): unknown {
  if (!isRecord(error)) return undefined;
  return error.code ?? (isRecord(error.cause) ? error.cause.code : undefined);
}

/** Returns the codes of the error, of its causes and of the errors that it combines. */
function listErrorCodes(error: unknown, depth = 0): string[] {
  if (!isRecord(error) || depth > maxCauseDepth) return [];
  const { code, cause, errors } = error;
  const nested = [cause, ...(Array.isArray(errors) ? errors : [])];
  const own = typeof code === 'string' ? [code] : [];
  return [...own, ...nested.flatMap((each) => listErrorCodes(each, depth + 1))];
}
