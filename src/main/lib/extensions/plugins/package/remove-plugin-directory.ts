import { removeInstalledDirectory } from '../../skills/skill-directories.ts';
import { withPluginMutationLock } from './plugin-mutation-lock.ts';

/** Removes a package, but not while it is being changed. */
export function removePluginDirectory(directory: string): Promise<void> {
  return withPluginMutationLock(directory, () => removeInstalledDirectory(directory));
}
