import * as z from 'zod';

/** The user's own application registration, kept in the identity's connector record. */
export const microsoft365OAuthConfigSchema = z.object({
  clientId: z.string().min(1),
  /** Microsoft 365 in China is a separate cloud with its own accounts and addresses. */
  cloud: z.enum(['global', 'china']).default('global'),
  /** The id or domain of the only directory whose accounts may sign in, or "consumers" for personal accounts. */
  tenant: z.string().min(1).optional(),
  /** The registered redirect address, if it is not "http://localhost" but a link to this application. */
  redirectUri: z.string().optional(),
});

export type Microsoft365OAuthConfig = z.input<typeof microsoft365OAuthConfigSchema>;

/** What the worker hands over to be stored, and gets back when it starts. */
export const microsoft365AuthStateSchema = z.object({
  /** The identity library's serialised token cache; empty when nothing is cached. */
  msalTokenCache: z.string(),
  selectedAccount: z.object({ accountId: z.string() }).nullable(),
  accountHint: z.string().optional(),
});

export type Microsoft365AuthState = z.infer<typeof microsoft365AuthStateSchema>;
