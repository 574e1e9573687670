import { readdir } from 'node:fs/promises';
import path from 'node:path';
import { identityHash } from '#main/lib/data/paths/path-layout.ts';
import { PathManager } from '#main/lib/data/paths/path-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { copySecurityRecords } from '#main/lib/security/records/claimed-records.ts';
import { sharedSecurityDatabasePath } from '#main/lib/security/records/security-database.ts';
import { vaultFileName, vaultFolder } from '#main/lib/security/vault/vault-repository.ts';
import { pathExists } from '#main/lib/system/path-exists.ts';
import { jsonDigest } from '#main/lib/system/json-digest.ts';
import { errorCode, errorName, hasErrorCode } from '#shared/errors.ts';
import { openDatabaseSnapshot } from '#main/lib/data-import/foreign-data/database-snapshot.ts';
import type { IdentityClaim, OpenClaimComponent } from '../component.ts';
import { type FolderPlace, openOptionalFolders } from '../folders/claimed-folder.ts';
import { hasTable } from '../old-settings.ts';

const log = createCategoryLogger('Claims');

/** Copies what was approved and protected in the identity's conversations. */
export const openSecurityRecords: OpenClaimComponent = async (claim) => {
  const { identityKey, signal, assertCurrent, source } = claim;
  const file = sharedSecurityDatabasePath(source.roots.userData);
  const subChatIds = listSubChats(claim);
  if (subChatIds.length === 0 || !(await pathExists(file))) return null;
  const snapshot = await openDatabaseSnapshot(file, { signal }).catch((error: unknown) => {
    assertCurrent();
    log.warn('Leaving out the security records, which cannot be read', {
      error: errorName(error),
    });
  });
  if (!snapshot) return null;
  const items = [
    { sourceKey: `security/${identityHash(identityKey)}`, digest: jsonDigest(subChatIds) },
  ];
  return {
    items,
    copiedBytes: 0,
    prepare: async () => claim.advance(),
    verify: async () => [],
    commit() {
      // They have a database of their own. Should the claim fail after this, the next one finds them there.
      try {
        copySecurityRecords({ source: snapshot.database, identityKey, subChatIds, assertCurrent });
      } catch (error) {
        if (!hasErrorCode(error, 'CLAIM_SECURITY_SCHEMA_INVALID')) throw error;
        log.warn('Leaving out the security records, which have another form');
      }
      return items;
    },
    async dispose() {
      await snapshot[Symbol.asyncDispose]();
    },
  };
};

/**
 * Copies the secrets that stand behind their names in the identity's conversations. They are encrypted for this computer, and
 * found by the identity that has entered them.
 */
export const openProtectedSecrets: OpenClaimComponent = async (claim) => {
  const { identityKey, source } = claim;
  const directory = path.join(PathManager.dataDirectory(source.roots.userData), 'vault');
  const own = vaultFileName(identityKey);
  const places: FolderPlace[] = [];
  for (const subChatId of listSubChats(claim)) {
    const folder = vaultFolder(directory, subChatId);
    const names = (await listNames(folder)).filter((name) => /^[\da-f]{64}$/.test(name));
    const [only, ...others] = names;
    // With several accounts, nobody knows whose secrets the conversation uses.
    if (only === undefined || others.length > 0 || only === own) continue;
    places.push({
      sourceKey: `vault/${subChatId}`,
      source: path.join(folder, only),
      target: path.join(folder, own),
    });
  }
  return openOptionalFolders(claim, 'settings', places);
};

function listSubChats({ source, chatIds }: IdentityClaim): string[] {
  if (chatIds.size === 0 || !hasTable(source.database, 'sub_chats')) return [];
  const select = `SELECT id FROM sub_chats WHERE chat_id IN (SELECT value FROM json_each(?)) ORDER BY id`;
  const ids = source.database.prepare<[string], string>(select).pluck();
  return ids.all(JSON.stringify([...chatIds])) as string[];
}

async function listNames(folder: string): Promise<string[]> {
  try {
    return await readdir(folder);
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return [];
    throw error;
  }
}
