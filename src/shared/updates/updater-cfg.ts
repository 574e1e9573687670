import * as z from 'zod';
import { isValidUpgradeVersion } from '#shared/profile/release-version.ts';

const versionList = z
  .array(z.unknown())
  .transform((list) => list.filter(isValidUpgradeVersion))
  .optional()
  .catch(undefined);
const text = z.string().optional().catch(undefined);
const version = z.string().refine(isValidUpgradeVersion).optional().catch(undefined);

/**
 * The file `updater.cfg` in the install root, which the launcher, the updater and the application share. An invalid
 * value reads as absent, and unknown keys are kept.
 */
export const updaterCfgSchema = z.looseObject({
  buildChannel: text,
  installerChannel: text,
  installerKind: text,
  /** The version that the launcher starts. */
  currentVersion: version,
  /** On macOS, a complete version that becomes the current one when the application has quit. */
  stagedVersion: version,
  installingVersions: versionList,
  pendingCleanup: versionList,
});
export type UpdaterCfg = z.infer<typeof updaterCfgSchema>;
