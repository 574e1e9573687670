import { mkdir } from 'node:fs/promises';
import path from 'node:path';
import type { ClaimTree } from '#main/lib/system/claim-files/claim-tree.ts';
import { copyClaimFile } from '#main/lib/system/claim-files/copy-steps.ts';
import { IdentityClaimError } from '#main/lib/system/claim-files/identity-claim-error.ts';
import type { ClaimSourceFile } from '#main/lib/system/claim-files/source-files.ts';
import { sha256OfFile } from '#main/lib/system/digest.ts';
import { jsonDigest } from '#main/lib/system/json-digest.ts';
import type { AppDatabaseCopy } from './app-database-copy.ts';

interface PartContent {
  tree?: ClaimTree | null;
  file?: ClaimSourceFile;
  /** The databases by their names inside the folder. That of a part which is itself a database is empty. */
  databases?: ReadonlyMap<string, AppDatabaseCopy>;
}

/** A file or folder of the applications that an identity receives. */
export class AppDataPart {
  readonly sourceKey: string;
  readonly target: string;
  readonly databases: ReadonlyMap<string, AppDatabaseCopy>;
  readonly #content: PartContent;
  #copy = '';
  #fileDigest: string | undefined;

  constructor(sourceKey: string, target: string, content: PartContent) {
    this.sourceKey = sourceKey;
    this.target = target;
    this.databases = content.databases ?? new Map();
    this.#content = content;
  }

  get bytes(): number {
    const { tree, file } = this.#content;
    return (tree?.bytes ?? 0) + (file?.size ?? 0);
  }

  get digest(): string {
    const { tree, file } = this.#content;
    const databases = Array.from(this.databases.values(), ({ digest }) => digest);
    return jsonDigest([tree?.digest, file?.size, databases]);
  }

  async copy(target: string, signal: AbortSignal): Promise<void> {
    const { tree, file } = this.#content;
    this.#copy = target;
    await tree?.copy(target);
    if (file) {
      this.#fileDigest = await copyClaimFile(
        { source: file.path, target, mode: 0o600, expected: file },
        signal,
      );
    }
    for (const [name, database] of this.databases) {
      const copy = path.join(target, name);
      await mkdir(path.dirname(copy), { recursive: true, mode: 0o700 });
      database.write(copy);
    }
  }

  /** Reads the copy again, and returns the digest of what is there. */
  async verify(): Promise<string> {
    const { tree, file } = this.#content;
    if (file && (await sha256OfFile(this.#copy)) !== this.#fileDigest) {
      throw new IdentityClaimError('CLAIM_TARGET_CHANGED');
    }
    const databases = Array.from(this.databases.values(), (database) => database.verify());
    return jsonDigest([await tree?.verify(), file?.size, databases]);
  }
}
