import { readFileSync, renameSync, rmSync } from 'node:fs';
import path from 'node:path';
import * as z from 'zod';
import { sha256Hex } from '#main/lib/system/digest.ts';
import type { Secrets } from '#platform/shell/api.ts';
import { replaceFileSync } from '#platform/system/replace-file.ts';
import { errorCode, hasErrorCode } from '#shared/errors.ts';

const rowsSchema = z.array(
  z.object({ token: z.string(), secret: z.string(), ruleId: z.string().optional() }),
);

type VaultRows = z.infer<typeof rowsSchema>;

export interface VaultRepository {
  read(identity: string, scope: string): VaultRows;
  /** Replaces the rows of the scope. */
  write(identity: string, scope: string, rows: VaultRows): void;
  erase(scope: string): void;
}

interface Deps {
  directory: () => string;
  secrets: () => Pick<Secrets, 'encrypt' | 'decrypt'>;
}

/** Keeps each conversation's secrets in one encrypted file. It is synchronous, so the vault needs no lock. */
export function createVaultRepository({ directory, secrets }: Deps): VaultRepository {
  const folderOf = (scope: string) => vaultFolder(directory(), scope);
  const fileOf = (identity: string, scope: string) =>
    path.join(folderOf(scope), vaultFileName(identity));
  return {
    read(identity, scope) {
      const file = fileOf(identity, scope);
      let bytes;
      try {
        bytes = readFileSync(file);
      } catch (error) {
        if (errorCode(error) === 'ENOENT') return [];
        throw error;
      }
      try {
        return rowsSchema.parse(JSON.parse(secrets().decrypt(bytes)));
      } catch (error) {
        if (hasErrorCode(error, 'SECRET_KEY_UNAVAILABLE')) throw error;
        // The keyring has another key by now. The conversation goes on without the secrets that nobody can read.
        renameSync(file, `${file}.unreadable`);
        return [];
      }
    },
    write(identity, scope, rows) {
      const bytes = secrets().encrypt(JSON.stringify(rows));
      replaceFileSync(fileOf(identity, scope), bytes);
    },
    erase: (scope) => rmSync(folderOf(scope), { recursive: true, force: true }),
  };
}

/** Returns the folder that holds the secrets of a conversation. */
export function vaultFolder(directory: string, scope: string): string {
  return path.join(directory, sha256Hex(scope));
}

/** Returns the name of the file with those that one identity has entered. */
export function vaultFileName(identity: string): string {
  return sha256Hex(identity);
}
