import * as z from 'zod';
import { isRecord, parseJson } from '#shared/json.ts';

export interface OAuthTokenResult {
  accessToken: string;
  refreshToken?: string;
  /** In epoch milliseconds. */
  expiresAt?: number;
  expiresIn?: number;
  refreshTokenReturned: boolean;
  /** Set by a refresh. */
  refreshTokenRotated?: boolean;
  tokenType: string;
  scope?: string;
}

const tokenResponseSchema = z.object({
  access_token: z.string().min(1),
  // Some servers send null for an absent field, or the number as a text.
  refresh_token: z.string().nullish(),
  // What is unreadable here must not cost the tokens, since the server may have revoked the old ones already.
  expires_in: z.coerce.number().nullish().catch(undefined),
  token_type: z.string().nullish().catch(undefined),
  scope: z.string().nullish().catch(undefined),
});

export async function readTokenResponse(response: Response): Promise<OAuthTokenResult> {
  const body = tokenResponseSchema.parse(await response.json());
  const expiresIn = body.expires_in ?? undefined;
  return {
    accessToken: body.access_token,
    refreshToken: body.refresh_token ?? undefined,
    ...(expiresIn && { expiresAt: Date.now() + expiresIn * 1000 }),
    expiresIn,
    refreshTokenReturned: typeof body.refresh_token === 'string',
    tokenType: body.token_type ?? 'Bearer',
    scope: body.scope ?? undefined,
  };
}

/** Returns the response, or one with status 400 if it holds an error although its status is 200. */
export async function exposeRefusal(response: Response): Promise<Response> {
  if (!response.ok) return response;
  const text = await response.text();
  const body = parseJson(text);
  const isRefusal = isRecord(body) && typeof body.error === 'string' && !body.access_token;
  return new Response(text, isRefusal ? { status: 400, statusText: 'Bad Request' } : response);
}
