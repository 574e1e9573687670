import type { AuthorizationServerMetadata } from '@modelcontextprotocol/client';
import { CodedError } from '#shared/errors.ts';

interface ClientAuthentication {
  headers: Record<string, string>;
  /** The texts to remove from errors. */
  secrets: string[];
}

/** Adds the client's credentials to a token request, as RFC 6749, section 2.3.1, describes. */
export function applyTokenClientAuthentication(
  params: URLSearchParams,
  clientId: string | undefined,
  clientSecret: string | undefined,
  authMethod: string | undefined,
): ClientAuthentication {
  const headers = { 'Content-Type': 'application/x-www-form-urlencoded' };
  if (authMethod !== 'client_secret_basic') {
    if (!clientSecret) return { headers, secrets: [] };
    params.set('client_secret', clientSecret);
    return { headers, secrets: [clientSecret] };
  }
  if (!clientId || !clientSecret) {
    throw new CodedError('MCP_OAUTH_CLIENT_INVALID', {
      message: 'Missing OAuth client credentials',
    });
  }
  const encodedSecret = encodeFormValue(clientSecret);
  const pair = `${encodeFormValue(clientId)}:${encodedSecret}`;
  const base64 = Buffer.from(pair, 'utf8').toString('base64');
  const authorization = `Basic ${base64}`;
  params.delete('client_id');
  params.delete('client_secret');
  return {
    headers: { ...headers, Authorization: authorization },
    secrets: [authorization, base64, pair, encodedSecret, clientSecret],
  };
}

/** A desktop application cannot keep a secret, so it asks for one only where the server insists. */
export function chooseAuthMethod(metadata: AuthorizationServerMetadata | undefined): string {
  const supported = metadata?.token_endpoint_auth_methods_supported ?? ['none'];
  const preferred = ['none', 'client_secret_post', 'client_secret_basic'];
  return preferred.find((method) => supported.includes(method)) ?? 'none';
}

function encodeFormValue(value: string): string {
  return new URLSearchParams({ value }).toString().slice('value='.length);
}
