import { CodedError } from '#shared/errors.ts';
import { type LocalIdentityStartup, parseLocalIdentityStartup } from '#shared/identity-startup.ts';
import { FixedValue } from '../fixed-value.ts';

const snapshot = new FixedValue<LocalIdentityStartup>();

export function readLocalIdentityStartup(): LocalIdentityStartup | null {
  return snapshot.read();
}

/** Installs the snapshot once per process. Null installs nothing, and a different snapshot throws. */
export function installLocalIdentityStartup(value: LocalIdentityStartup | null): void {
  if (value === null) return;
  const startup = parseLocalIdentityStartup(value);
  if (!startup) throw new CodedError('IDENTITY_STARTUP_INVALID');
  snapshot.install(startup);
}
