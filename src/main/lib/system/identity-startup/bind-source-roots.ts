import { mkdirSync } from 'node:fs';
import { CodedError } from '#shared/errors.ts';
import { bindClaimSourceRoot } from '../claim-files/source-root.ts';
import type { SelectiveRoots } from '#main/lib/data/paths/startup-roots.ts';

/**
 * Binds the device's directories, so that the checks that refuse links accept a linked home or `~/.config`. Only
 * an existing directory can be bound, so both are created first.
 */
export function bindSourceRoots(source: SelectiveRoots): void {
  for (const directory of [source.userData, source.sdkRoot]) {
    try {
      mkdirSync(directory, { recursive: true, mode: 0o700 });
    } catch (error) {
      throw new CodedError('CLAIM_SOURCE_ROOT_UNAVAILABLE', { cause: error });
    }
    bindClaimSourceRoot(directory);
  }
}
