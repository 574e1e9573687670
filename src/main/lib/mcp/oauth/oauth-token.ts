import * as z from 'zod';

/** The authorisation of one connector: its tokens and the client that they were issued to. */
export const mcpOAuthTokenSchema = z.object({
  /** Empty when only the client registration is left, for example after the user has signed out. */
  accessToken: z.string(),
  refreshToken: z.string().optional(),
  clientId: z.string(),
  clientSecret: z.string().optional(),
  tokenEndpointAuthMethod: z.string().optional(),
  /** In epoch milliseconds. */
  expiresAt: z.number().optional(),
  tokenEndpoint: z.string().optional(),
  authorizationEndpoint: z.string().optional(),
  registrationEndpoint: z.string().optional(),
  /** Identifies the server and the account settings for which the token was issued. */
  binding: z.string().optional(),
  /** The callback address of the registered client. Some servers accept no other port. */
  redirectUri: z.string().optional(),
  /** The resource indicator that token requests repeat. */
  resource: z.string().optional(),
  /** The granted scope, separated by spaces. */
  scope: z.string().optional(),
});

export type McpOAuthToken = z.infer<typeof mcpOAuthTokenSchema>;

/** Tokens are renewed this long before they expire, so that none expires on its way to the server. */
const refreshLeadMs = 60_000;

export function isDueForRefresh({ expiresAt }: Pick<McpOAuthToken, 'expiresAt'>): boolean {
  return expiresAt !== undefined && expiresAt - refreshLeadMs <= Date.now();
}
