import * as z from 'zod';
import { type AuthEndpointContext, normalizeEndpointContext } from './endpoint-context.ts';

const optionalText = z.string().nullable().default(null);

const authUserSchema = z.object({
  id: z.string().min(1),
  name: z.string().default(''),
  email: z.string().optional(),
  avatarUrl: z.string().optional(),
  /** The user's id at the maker's cloud. */
  sorvelAccountUid: z.string().optional(),
  /** True if the user is signed in as a member of an organisation. */
  isBiz: z.boolean().default(false),
  orgId: optionalText,
  orgName: optionalText,
  orgType: optionalText,
  teamId: optionalText,
  /** The user's accounts on other platforms. */
  thirdPartyIdentities: z.array(z.object({ provider: z.string(), openId: z.string() })).optional(),
  detail: z.looseObject({ tambloUid: z.string().optional() }).optional(),
});

const expiringTokenSchema = z.object({ token: z.string(), expiresAt: z.iso.datetime() });

const webIdentitySessionSchema = z.object({
  sessionId: z.string().min(1),
  phase: z.enum(['active', 'restoring', 'reauth_required']),
  /** The progress of a restore: the website session, then the token that still has to be verified. */
  restore: expiringTokenSchema
    .extend({ kind: z.literal('authorization'), candidate: expiringTokenSchema.optional() })
    .optional(),
});

const authDataSchema = expiringTokenSchema
  .extend({
    /** 3 if the token was issued by the account website, otherwise 2. */
    schemaVersion: z.literal([2, 3]).default(2),
    /** A refresh token, or the personal access token itself. */
    refreshToken: z.string().default(''),
    refreshStrategy: z.enum(['oauth', 'pat']).default('oauth'),
    /** Absent in records of earlier releases. */
    loginMethod: z.enum(['browser', 'device', 'qr', 'pat']).optional(),
    oauthClientId: z.string().default(''),
    oauthRedirectUri: z.string().optional(),
    endpoints: z.unknown().optional(),
    authRealm: z.enum(['standard', 'premiumIam']).default('standard'),
    user: authUserSchema,
    /** Counts the identity changes within this sign-in, such as a move to another team. */
    identityVersion: z.int().default(0),
    loginTimestamp: z.int().nonnegative().default(0),
    /** When the account service last confirmed the user; 0 if it never has. */
    verifiedAt: z.int().nonnegative().default(0),
    access: z.enum(['allowed', 'denied']).default('allowed'),
    webIdentitySession: webIdentitySessionSchema.optional(),
  })
  .refine((record) => (record.schemaVersion === 3) === (record.webIdentitySession !== undefined));

export type AuthUser = Readonly<z.infer<typeof authUserSchema>>;
export type WebIdentitySession = z.infer<typeof webIdentitySessionSchema>;

/** The stored record of a sign-in. */
export type AuthData = Readonly<
  Omit<z.infer<typeof authDataSchema>, 'endpoints'> & { endpoints: AuthEndpointContext }
>;

/** The response of a token endpoint. */
export type AuthTokens = Pick<AuthData, 'token' | 'expiresAt' | 'refreshToken'>;

/** Tokens together with their origin, so that they are never sent anywhere else. */
export type AuthGrant = AuthTokens &
  Pick<
    AuthData,
    | 'authRealm'
    | 'endpoints'
    | 'loginMethod'
    | 'oauthClientId'
    | 'oauthRedirectUri'
    | 'refreshStrategy'
  >;

export function isValidAuthData(record: AuthData): boolean {
  return authDataSchema.safeParse(record).success;
}

/** Throws if the record is invalid. Old records have no endpoints and belong to `defaultOrigin`. */
export function parseAuthData(value: unknown, defaultOrigin: () => string): AuthData {
  const record = authDataSchema.parse(value);
  const stored = record.endpoints === undefined ? {} : normalizeEndpointContext(record.endpoints);
  if (!stored) throw new Error('The endpoints of the credential are invalid');
  const apiOrigin = stored.apiOrigin ?? defaultOrigin();
  const authOrigin = stored.authOrigin ?? apiOrigin;
  return { ...record, endpoints: { ...stored, apiOrigin, authOrigin } };
}

type IdentityFields = Pick<AuthUser, 'id' | 'orgId' | 'teamId'>;

export function isSameIdentity(a: IdentityFields, b: IdentityFields): boolean {
  return a.id === b.id && a.orgId === b.orgId && a.teamId === b.teamId;
}
