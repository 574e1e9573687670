import * as z from 'zod';

/**
 * Whose data an operation works on. It is captured when the operation starts and must still be current
 * before each write and after each wait.
 */
export const localIdentityScopeSchema = z.object({
  identityKey: z.string().min(1),
  identityVersion: z.int(),
  /** New each time the identity becomes active, so that work from before a sign-out never counts. */
  activationId: z.string().min(1),
});

export type LocalIdentityScope = Readonly<z.infer<typeof localIdentityScopeSchema>>;

export function isSameIdentityScope(a: LocalIdentityScope, b: LocalIdentityScope): boolean {
  return (
    a.identityKey === b.identityKey &&
    a.identityVersion === b.identityVersion &&
    a.activationId === b.activationId
  );
}
