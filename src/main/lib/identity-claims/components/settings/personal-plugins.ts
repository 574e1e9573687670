import path from 'node:path';
import * as z from 'zod';
import { publishPluginCatalogChanged } from '#main/lib/extensions/plugins/catalog-events.ts';
import { writeIdentityPluginState } from '#main/lib/extensions/plugins/identity-plugin-state.ts';
import { isLegacyClaimant } from '#main/lib/extensions/plugins/legacy-claimant.ts';
import { listPersonalPluginSourcesBatched } from '#main/lib/extensions/plugins/personal-plugin-sources.ts';
import { PathManager } from '#main/lib/data/paths/path-manager.ts';
import { readIdentityStartupRoots } from '#main/lib/data/paths/startup-roots.ts';
import { readBoundedFileSync } from '#main/lib/system/claim-files/bounded-read.ts';
import { IdentityClaimError } from '#main/lib/system/claim-files/identity-claim-error.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { errorMessage } from '#shared/errors.ts';
import { claimBootstrapSchema } from '../../claim-records.ts';
import type { IdentityClaim, OpenClaimComponent } from '../component.ts';
import { openOptionalFolders } from '../folders/claimed-folder.ts';
import { readOldSetting } from '../old-settings.ts';

const log = createCategoryLogger('Claims');

/** Copies the user's plugins. Those that were switched off stay so. */
export const openPersonalPlugins: OpenClaimComponent = async (claim) => {
  if (!mayInherit(claim)) return null;
  const { sdkRoot } = claim.source.roots;
  const sources = await listPersonalPluginSourcesBatched(sdkRoot, claim.assertCurrent);
  const plugins = sources.map(({ kind, folder }) => ({
    folder,
    directory: claim.directory(kind),
    sourceKey: `${kind}/${folder}`,
    source: path.join(PathManager.sharedSdkResourceDirectory(sdkRoot, kind), folder),
    target: path.join(claim.directory(kind), folder),
  }));
  const folders = await openOptionalFolders(claim, 'settings', plugins);
  if (!folders) return null;

  const disabled = readDisabledPlugins(claim);
  const taken = new Set(Array.from(folders.items, ({ sourceKey }) => sourceKey));
  const switchedOff = plugins.filter(
    ({ sourceKey, folder }) => taken.has(sourceKey) && (disabled?.includes(folder) ?? true),
  );
  const setDisabled = async (isDisabled: boolean): Promise<void> => {
    for (const { directory, folder } of switchedOff) {
      await writeIdentityPluginState(directory, claim.identityKey, folder, isDisabled);
    }
  };
  return {
    ...folders,
    async prepare() {
      // They must be off from the moment when they are in their place.
      await setDisabled(true);
      await folders.prepare();
    },
    published: () => void publishPluginCatalogChanged('plugins-claimed'),
    async dispose() {
      const hasCome = switchedOff.some(({ sourceKey }) => claim.wasClaimed('settings', sourceKey));
      if (!hasCome) await setDisabled(false);
    },
  };
};

/** Returns undefined if nobody knows which plugins the user had switched off. All of them then come in switched off. */
function readDisabledPlugins({ source }: IdentityClaim): string[] | undefined {
  try {
    const stored = readOldSetting(source.database, 'pluginDisabledList');
    return z.array(z.string()).parse(stored === undefined ? [] : JSON.parse(stored));
  } catch (error) {
    log.warn('Switching all claimed plugins off, because nobody knows which ones were', {
      error: errorMessage(error),
    });
    return undefined;
  }
}

/** The first release that had identities recorded who takes over what was there. */
function mayInherit({ identityKey, roots, assertCurrent }: IdentityClaim): boolean {
  const isOwner = isLegacyClaimant({
    startup: readIdentityStartupRoots(),
    sdkRoot: roots.sdkRoot,
    scope: { identityKey },
    assertCurrent,
    readOwner(userData) {
      const file = path.join(userData, 'identity-claim/v1/bootstrap.json');
      const record = JSON.parse(readBoundedFileSync(file).toString('utf8')) as unknown;
      const { claimant } = claimBootstrapSchema.parse(record);
      if ('identityKey' in claimant) return claimant.identityKey;
      throw new IdentityClaimError('CLAIM_JOB_MISSING');
    },
    log,
  });
  return isOwner ?? true;
}
