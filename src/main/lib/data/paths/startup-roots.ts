import path from 'node:path';
import { CodedError } from '#shared/errors.ts';
import { FixedValue } from '#main/lib/system/fixed-value.ts';

/** The absolute paths of the user-data directory and of the SDK root. */
export type SelectiveRoots = Readonly<{ userData: string; sdkRoot: string }>;

/** Selects the directories and the database of this launch. */
export type IdentityStartupRoots = Readonly<{
  /** The device's roots. */
  source: SelectiveRoots;
  /** The roots of this launch's business data: the device's, or those of a migration job. */
  roots: SelectiveRoots;
  /** "legacy-v1" if the data stayed in the layout of the first release that had identities. */
  sdkLayout: 'identities' | 'legacy-v1';
  /** Present when the device's shared database is the main database. */
  databaseKind?: 'shared' | 'migration';
}>;

const installed = new FixedValue<IdentityStartupRoots>();

export function readIdentityStartupRoots(): IdentityStartupRoots | null {
  return installed.read();
}

export function installIdentityStartupRoots(
  source: SelectiveRoots,
  roots: SelectiveRoots,
  layout: Partial<Pick<IdentityStartupRoots, 'sdkLayout' | 'databaseKind'>> = {},
): void {
  const record = {
    source: resolveRoots(source),
    roots: resolveRoots(roots),
    sdkLayout: layout.sdkLayout ?? 'identities',
    ...(layout.databaseKind && { databaseKind: layout.databaseKind }),
  };
  const isMoved = record.source.sdkRoot !== record.roots.sdkRoot;
  if (
    record.source.userData !== record.roots.userData ||
    (record.sdkLayout === 'legacy-v1' && isMoved)
  ) {
    throw new CodedError('IDENTITY_STARTUP_INVALID');
  }
  installed.install(record);
}

function resolveRoots({ userData, sdkRoot }: SelectiveRoots): SelectiveRoots {
  if (!path.isAbsolute(userData) || !path.isAbsolute(sdkRoot)) {
    throw new CodedError('IDENTITY_STARTUP_INVALID');
  }
  return { userData: path.resolve(userData), sdkRoot: path.resolve(sdkRoot) };
}
