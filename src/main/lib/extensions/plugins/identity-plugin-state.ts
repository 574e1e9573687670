import { lstatSync, readFileSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { assertClaimPhysicalDirectory } from '#main/lib/system/claim-files/source-root.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { CodedError } from '#shared/errors.ts';

const stateFileName = '.plugins-state.json';

const stateSchema = z.object({
  version: z.literal(1),
  identityKey: z.string(),
  /** The folders of the plugins that are switched off. */
  disabled: z.array(z.string()),
});

export type IdentityPluginState = z.infer<typeof stateSchema>;

const writes = new KeyedMutex();

/**
 * Returns which of a directory's plugins the identity has switched off, or undefined if nothing was stored. Throws
 * for a file that is linked, damaged or another identity's.
 */
export function readIdentityPluginState(
  directory: string,
  identityKey: string,
): IdentityPluginState | undefined {
  assertClaimPhysicalDirectory(directory);
  const file = path.join(directory, stateFileName);
  const found = lstatSync(file, { throwIfNoEntry: false });
  if (!found) return undefined;
  if (!found.isFile() || found.nlink !== 1) throw new CodedError('IDENTITY_PLUGIN_UNSAFE_STATE');
  const state = stateSchema.safeParse(JSON.parse(readFileSync(file, 'utf8')));
  if (state.data?.identityKey === identityKey) return state.data;
  throw new CodedError('IDENTITY_PLUGIN_INVALID_STATE');
}

/** Switches plugins off or on. Returns false if they already were. */
export function writeIdentityPluginState(
  directory: string,
  identityKey: string,
  folderName: string,
  isDisabled: boolean,
): Promise<boolean> {
  return writes.run(directory, async () => {
    const disabled = new Set(readIdentityPluginState(directory, identityKey)?.disabled);
    if (disabled.has(folderName) === isDisabled) return false;
    if (isDisabled) disabled.add(folderName);
    else disabled.delete(folderName);
    const state: IdentityPluginState = {
      version: 1,
      identityKey,
      disabled: Array.from(disabled).toSorted(),
    };
    await mkdir(directory, { recursive: true, mode: 0o700 });
    await writeFileAtomic(path.join(directory, stateFileName), JSON.stringify(state, null, 2));
    return true;
  });
}
