import { syncClaimDirectory } from '../claim-files/publish-file.ts';

/** The hooks that every writer of start-up files is given. */
export interface SelectiveDurability {
  /** Throws unless this process owns the device's data exclusively. */
  assertExclusive: () => void;
  /** Flushes the directory's entries to disk. */
  syncDirectory: (directory: string) => void;
}

export function createSelectiveDurability(assertExclusive: () => void): SelectiveDurability {
  return { assertExclusive, syncDirectory: syncClaimDirectory };
}
