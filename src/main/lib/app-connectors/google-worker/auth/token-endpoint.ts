import * as z from 'zod';
import type { GoogleOAuthConfig } from '#shared/app-connectors/google-auth.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { readErrorText } from '../error-text.ts';

export type WorkerFetch = (url: string, init?: RequestInit) => Promise<Response>;

export interface TokenEndpoint {
  url: string;
  fetch: WorkerFetch;
  log: CategoryLogger;
  now: () => number;
}

export interface IssuedTokens {
  accessToken: string;
  refreshToken?: string;
  expiresAt?: number;
  /** The scopes that the user has granted, which may be fewer than were asked for. */
  scopes?: string[];
}

interface CodeExchange {
  code: string;
  redirectUri: string;
  config: GoogleOAuthConfig;
  codeVerifier: string;
}

const requestTimeoutMs = 30_000;

const tokenResponseSchema = z.object({
  access_token: z.string().min(1),
  refresh_token: z.string().optional(),
  expires_in: z.number().optional(),
  scope: z.string().optional(),
});

/** A refusal by the token endpoint, as opposed to a failed request. */
export class TokenRefusal extends CodedError {
  readonly status: number;
  /** True if the user has withdrawn the grant, or it has expired. Only a new sign-in helps. */
  readonly isRevoked: boolean;

  constructor(message: string, { status, text }: { status: number; text: string }) {
    super('GOOGLE_TOKEN_REFUSED', { message });
    this.status = status;
    const answer = parseJson(text);
    this.isRevoked = isRecord(answer) && answer.error === 'invalid_grant';
  }
}

export async function exchangeGoogleAuthorizationCode(
  endpoint: TokenEndpoint,
  { code, redirectUri, config, codeVerifier }: CodeExchange,
): Promise<IssuedTokens> {
  const form = new URLSearchParams({
    grant_type: 'authorization_code',
    code,
    redirect_uri: redirectUri,
    client_id: config.clientId,
    code_verifier: codeVerifier,
    client_secret: config.clientSecret,
  });
  const response = await postGoogleTokenEndpoint(endpoint, form, 'authorization_code');
  return readTokens(endpoint, response, 'Failed to exchange Google code');
}

export async function refreshGoogleAccessToken(
  endpoint: TokenEndpoint,
  refreshToken: string,
  config: GoogleOAuthConfig,
): Promise<IssuedTokens> {
  const form = new URLSearchParams({
    grant_type: 'refresh_token',
    refresh_token: refreshToken,
    client_id: config.clientId,
    client_secret: config.clientSecret,
  });
  const response = await postGoogleTokenEndpoint(endpoint, form, 'refresh_token');
  return readTokens(endpoint, response, 'Failed to refresh Google token');
}

/** Returns the response whatever its status. Throws only if there is none. */
export async function postGoogleTokenEndpoint(
  { url, fetch, log }: TokenEndpoint,
  form: URLSearchParams,
  operation: string,
): Promise<Response> {
  try {
    return await fetch(url, {
      method: 'POST',
      headers: { 'Content-Type': 'application/x-www-form-urlencoded' },
      body: form.toString(),
      signal: AbortSignal.timeout(requestTimeoutMs),
    });
  } catch (error) {
    const cause = describeFetchErrorCause(error);
    const message = errorMessage(error);
    log.error('Google token endpoint fetch failed', { operation, url, error: message, cause });
    const details = cause ? ` [cause: ${cause}]` : '';
    const text = `Google token endpoint fetch failed (${operation}) at ${url}: ${message}${details}`;
    throw new Error(text, { cause: error });
  }
}

/** Describes why a request could not be sent, or returns undefined if that is unknown. */
export function describeFetchErrorCause(error: unknown): string | undefined {
  const cause = error instanceof Error ? error.cause : undefined;
  if (typeof cause !== 'object' || cause === null) return undefined;
  const members = ['code', 'errno', 'syscall', 'hostname', 'host', 'address', 'port'].flatMap(
    (name) => {
      const value: unknown = Reflect.get(cause, name);
      return isPrimitive(value) ? `${name}=${value}` : [];
    },
  );
  const message: unknown = Reflect.get(cause, 'message');
  if (isPrimitive(message) && message !== '') members.push(String(message));
  return members.join(', ') || undefined;
}

function isPrimitive(value: unknown): value is string | number {
  return typeof value === 'string' || typeof value === 'number';
}

async function readTokens(
  { url, now }: TokenEndpoint,
  response: Response,
  failure: string,
): Promise<IssuedTokens> {
  if (!response.ok) {
    const { status } = response;
    const text = await readErrorText(response);
    throw new TokenRefusal(`${failure} at ${url}: ${status} ${text}`, { status, text });
  }
  const answer = tokenResponseSchema.parse(await response.json());
  return {
    accessToken: answer.access_token,
    refreshToken: answer.refresh_token,
    expiresAt: answer.expires_in ? now() + answer.expires_in * 1000 : undefined,
    scopes: answer.scope?.split(' ').filter(Boolean),
  };
}
