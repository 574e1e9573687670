import * as z from 'zod';

const authUserSchema = z.object({
  id: z.string().min(1),
  name: z.string(),
  /** Signed in as a member of an organisation. */
  isBiz: z.boolean(),
  orgId: z.string().nullable(),
  orgName: z.string().nullable(),
  orgType: z.string().nullable().default(null),
  teamId: z.string().nullable(),
});

export type AuthUser = Readonly<z.infer<typeof authUserSchema>>;

const endpointsSchema = z.object({
  protocol: z.enum(['native-oauth', 'native-oauth-iam-business']),
  /** Who issued the tokens. */
  authOrigin: z.string(),
  /** Where they are used; it also decides which authority the identity belongs to. */
  apiOrigin: z.string(),
});

/** What is kept of a sign-in. */
export const authDataSchema = z.object({
  schemaVersion: z.literal(2),
  token: z.string(),
  expiresAt: z.iso.datetime(),
  /** What new tokens are asked for with: a refresh token, or the personal access token itself. */
  refreshToken: z.string(),
  refreshStrategy: z.enum(['oauth', 'pat']).default('oauth'),
  oauthClientId: z.string(),
  endpoints: endpointsSchema,
  authRealm: z.enum(['standard', 'premiumIam']),
  user: authUserSchema,
  /** Counts the changes of the identity within this sign-in, such as another team. */
  identityVersion: z.int(),
  loginTimestamp: z.int().positive(),
  /** When the account service last confirmed the user, and whether they may work with the product. */
  verifiedAt: z.int().positive(),
  access: z.enum(['allowed', 'denied']),
});

export type AuthEndpointContext = Readonly<z.infer<typeof endpointsSchema>>;
export type AuthData = Readonly<z.infer<typeof authDataSchema>>;

/** What the token endpoint gives. */
export type AuthTokens = Pick<AuthData, 'token' | 'expiresAt' | 'refreshToken'>;
/** With where they come from, so that they are never sent anywhere else. */
export type AuthGrant = AuthTokens &
  Pick<AuthData, 'refreshStrategy' | 'oauthClientId' | 'endpoints'>;
