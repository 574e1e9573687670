import * as z from 'zod';

/** The user's sign-in to Google, as the worker uses it and the host stores it, encrypted. */
export const googleTokenSchema = z.object({
  accessToken: z.string().min(1),
  refreshToken: z.string().optional(),
  /** In milliseconds since the epoch. Absent if Google named no lifetime. */
  expiresAt: z.number().optional(),
  scopes: z.array(z.string()),
  /** The account's e-mail address. */
  account: z.string(),
});

export type GoogleToken = z.infer<typeof googleTokenSchema>;

/** The OAuth client that the user has created in their own Google project. */
export const googleOAuthConfigSchema = z.object({
  clientId: z.string().min(1),
  clientSecret: z.string(),
  /** Where the configuration comes from, and its version. Both appear only in logs. */
  source: z.string().optional(),
  version: z.union([z.string(), z.number()]).optional(),
});

export type GoogleOAuthConfig = z.infer<typeof googleOAuthConfigSchema>;

/** The answer to `EXPORT_AUTH_SNAPSHOT`. */
export interface GoogleAuthSnapshot {
  /** Null while the user is signed out. */
  token: GoogleToken | null;
  /** True if the token has changed since the last snapshot that was consumed. */
  dirty: boolean;
  revision: number;
}
