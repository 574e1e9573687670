import { CodedError } from '#shared/errors.ts';
import { localIdentityStartupSchema, type LocalIdentityStartup } from '#shared/identity-startup.ts';
import { FixedValue } from '../fixed-value.ts';

const snapshot = new FixedValue<LocalIdentityStartup>();

export function readLocalIdentityStartup(): LocalIdentityStartup | null {
  return snapshot.read();
}

export function installLocalIdentityStartup(value: LocalIdentityStartup): void {
  const parsed = localIdentityStartupSchema.safeParse(value);
  if (!parsed.success) throw new CodedError('IDENTITY_STARTUP_INVALID', { cause: parsed.error });
  snapshot.install(parsed.data);
}
