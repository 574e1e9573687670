import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { onIdentityChanged } from '#main/auth/identity/follow-identity.ts';
import { halvoMigrationGate } from '#main/lib/config/gates/catalogue.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { exposeFeatureFlag } from '#main/lib/remote-config/page-flags.ts';
import { type AsyncDispose, disposeAll } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { dataImportFlag, oldDataFlag } from '#shared/data-import/flag.ts';
import { errorMessage } from '#shared/errors.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { oldDataOffer } from '#main/lib/selective-migration/old-data-offer.ts';
import { findAvailableSources } from './available-sources.ts';
import { closeDataImports } from './data-imports.ts';
import { getOldAccounts, hasOtherAccounts } from './old-account/old-accounts.ts';

/** Tells pages whether there is anything to import, until disposed. */
export async function startDataImport(): Promise<AsyncDispose> {
  const accounts = getAuthManagerV2();
  const checked = new Emitter();
  let isAvailable = false;
  const check = async (): Promise<void> => {
    try {
      const sources = await findAvailableSources();
      const { scope } = accounts.getLocalIdentityStatus();
      isAvailable =
        sources.length > 0 || (scope !== undefined && hasOtherAccounts(scope.identityKey));
      checked.emit();
    } catch (error) {
      const fields = { error: errorMessage(error) };
      createCategoryLogger('DataImport').warn('Failed to look for data to import', fields);
    }
  };
  const disposals = [
    exposeFeatureFlag(dataImportFlag, {
      get: () => isAvailable || oldDataOffer.get(),
      onChange: checked.on,
    }),
    exposeFeatureFlag(oldDataFlag, oldDataOffer),
    oldDataOffer.onChange(() => checked.emit()),
    halvoMigrationGate.onChange(() => void check()),
    AppProfile.onRuntimeChange(() => void check()),
    onIdentityChanged(accounts, () => {
      getOldAccounts().forget();
      void closeDataImports();
      void check();
    }),
  ];
  await check();
  return async () => {
    disposeAll(disposals);
    getOldAccounts().forget();
    await closeDataImports();
  };
}
