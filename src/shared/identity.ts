import * as z from 'zod/mini';

/**
 * The identity that an operation runs under. It is captured at the start and must still be active before each
 * write and after each wait.
 */
export const localIdentityScopeSchema = z.object({
  identityKey: z.string().check(z.minLength(1)),
  identityVersion: z.int(),
  /** Changes each time the identity becomes active, so that work from before a sign-out is stale. */
  activationId: z.string().check(z.minLength(1)),
});

export type LocalIdentityScope = Readonly<z.infer<typeof localIdentityScopeSchema>>;

export function isSameIdentityScope(a: LocalIdentityScope, b: LocalIdentityScope): boolean {
  return (
    a.identityKey === b.identityKey &&
    a.identityVersion === b.identityVersion &&
    a.activationId === b.activationId
  );
}

export const localIdentityErrorCodes = [
  'IDENTITY_REQUIRED',
  'IDENTITY_UNVERIFIED',
  'IDENTITY_SWITCHING',
  'IDENTITY_ACCESS_DENIED',
  'IDENTITY_MIGRATION_PENDING',
  'IDENTITY_RESTART_REQUIRED',
  'IDENTITY_AUTHORIZATION_PAUSED',
  'IDENTITY_SCOPE_STALE',
  'IDENTITY_OWNER_MISMATCH',
] as const;

export const maxDisplayNameLength = 60;
export const displayNameSchema = z
  .string()
  .check(z.trim(), z.minLength(1), z.maxLength(maxDisplayNameLength));
