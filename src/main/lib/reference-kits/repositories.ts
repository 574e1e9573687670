import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import {
  type IdentityStatusSource,
  onIdentityChanged,
} from '#main/auth/identity/follow-identity.ts';
import {
  assertLocalIdentityScope,
  captureDataOwner,
  getChatIdentityScope,
} from '#main/auth/identity/scope.ts';
import { pathManager } from '#main/lib/data/paths/path-manager.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { errorName } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { recoverEditFiles } from './editing/edit-recovery.ts';
import { log } from './errors.ts';
import { ReferenceKitFolderRepository } from './repository.ts';

type Owner = LocalIdentityScope | undefined;

const kitsChanged = new Emitter<Owner>((error) =>
  log.warn('Failed to tell that the reference kits have changed', { errorName: errorName(error) }),
);
/** Fires with the kits' owner after a kit was added, changed or removed. */
export const onReferenceKitsChanged = kitsChanged.on;

/** Returns the folder that holds the kits of an identity. */
export function referenceKitRoot(owner: Owner): string {
  return pathManager.getProfileResourceDir('reference-kits', owner?.identityKey);
}

/** Returns a function that creates one repository for each folder, and forgets all when another user signs in. */
export function createRepositoryGetter(
  accounts: IdentityStatusSource,
  findRoot = referenceKitRoot,
): (owner: Owner) => ReferenceKitFolderRepository {
  const repositories = new Map<string, ReferenceKitFolderRepository>();
  onIdentityChanged(accounts, () => {
    for (const repository of repositories.values()) repository.dispose();
    repositories.clear();
  });
  return (owner) => {
    const root = findRoot(owner);
    const known = repositories.get(root);
    if (known) return known;
    const repository = new ReferenceKitFolderRepository({
      root,
      assertActive: () => {
        if (owner) assertLocalIdentityScope(owner);
      },
      onChanged: () => kitsChanged.emit(owner),
      recoverEdits: recoverEditFiles,
    });
    repositories.set(root, repository);
    return repository;
  };
}

let getRepository: ReturnType<typeof createRepositoryGetter> | undefined;

/** Returns the kits of the identity that the running operation works for. */
export function getReferenceKitRepository(
  owner = captureDataOwner(getChatIdentityScope()),
): ReferenceKitFolderRepository {
  getRepository ??= createRepositoryGetter(getAuthManagerV2());
  return getRepository(owner);
}
