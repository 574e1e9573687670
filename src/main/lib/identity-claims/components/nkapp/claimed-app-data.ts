import { existsSync, lstatSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import path from 'node:path';
import { APP_DATA_DIRECTORY } from '#main/lib/apps/constants.ts';
import { identityHash } from '#main/lib/data/paths/path-layout.ts';
import { PathManager } from '#main/lib/data/paths/path-manager.ts';
import { readIdentityStartupRoots } from '#main/lib/data/paths/startup-roots.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { openClaimTree } from '#main/lib/system/claim-files/claim-tree.ts';
import {
  allocateClaimRelativePath,
  isToleratedAppDataRace,
} from '#main/lib/system/claim-files/relative-paths.ts';
import {
  isIgnoredClaimEntryName,
  readClaimSourceFileStat,
} from '#main/lib/system/claim-files/source-files.ts';
import { hasErrorCode } from '#shared/errors.ts';
import type { IdentityClaim } from '../component.ts';
import { createPacedCheck } from '../paced-check.ts';
import { AppDataPart } from './app-data-part.ts';
import { AppDatabaseCopy } from './app-database-copy.ts';
import { listAppDatabases } from './app-databases.ts';
import { isRowMigratedDatabase, listSharedAppItems } from './shared-items.ts';

const log = createCategoryLogger('Claims');

/** SQLite keeps such files beside a database. */
const databaseCompanion = /-(?:wal|shm|journal)$/;
const agentDatabase = path.join('host', 'agent.db');

/** Finds what applications have stored for all accounts, and decides what the identity receives of it. */
export class ClaimedAppData {
  readonly #claim: IdentityClaim;
  readonly #assertCurrent: () => void;
  readonly #root: string;

  constructor(claim: IdentityClaim) {
    this.#claim = claim;
    this.#assertCurrent = createPacedCheck(claim.assertCurrent);
    const { sdkRoot } = claim.roots;
    const isLegacy = PathManager.usesLegacyFreshIdentityLayout(sdkRoot, readIdentityStartupRoots());
    this.#root = PathManager.hostIdentityRoot(sdkRoot, claim.identityKey, isLegacy);
  }

  open(): Promise<AppDataPart[]> {
    return this.#claim.isClaimant ? this.#openEverything() : this.#openOwnSessions();
  }

  async #openEverything(): Promise<AppDataPart[]> {
    const { sdkRoot, userData } = this.#claim.source.roots;
    const parts: (AppDataPart | null)[] = [];
    for (const { source, target } of listSharedAppItems(sdkRoot, userData)) {
      const found = lstatSync(source, { throwIfNoEntry: false });
      if (found?.isDirectory()) {
        for (const name of await readdir(source)) {
          parts.push(await this.#openPart(path.join(source, name), path.join(target, name)));
        }
      } else if (found) parts.push(await this.#openPart(source, target));
    }
    return parts.filter((part) => part !== null);
  }

  /** An identity that receives nothing else still gets the sessions of its own chats. */
  async #openOwnSessions(): Promise<AppDataPart[]> {
    const { source, identityKey } = this.#claim;
    const parts: AppDataPart[] = [];
    for (const { appId, file } of listAppDatabases(source.roots.sdkRoot, this.#assertCurrent)) {
      const database = await this.#openDatabase(file);
      if (!database) continue;
      if (database.references.length === 0) {
        await database.dispose();
        continue;
      }
      const name = path.join(APP_DATA_DIRECTORY, appId, agentDatabase);
      const key = `apps/${name}/${identityHash(identityKey)}`;
      parts.push(new AppDataPart(key, this.#place(name), { databases: new Map([['', database]]) }));
    }
    return parts;
  }

  async #openPart(source: string, name: string): Promise<AppDataPart | null> {
    const key = `apps/${name}`;
    const isLeftOut = isIgnoredClaimEntryName(path.basename(name)) || databaseCompanion.test(name);
    if (isLeftOut || this.#claim.wasClaimed('nkapp', key)) return null;
    const target = this.#place(name);
    if (isRowMigratedDatabase(name)) {
      const copy = await this.#openDatabase(source);
      return copy && new AppDataPart(key, target, { databases: new Map([['', copy]]) });
    }
    if (!lstatSync(source).isDirectory()) {
      const file = await readClaimSourceFileStat(source, this.#assertCurrent, true);
      return file && new AppDataPart(key, target, { file });
    }
    const { signal } = this.#claim;
    const { sdkRoot, userData } = this.#claim.source.roots;
    const tree = await openClaimTree({
      source,
      target,
      assertCurrent: this.#assertCurrent,
      signal,
      linkPolicy: {
        sourceSdkRoot: sdkRoot,
        sourceUserData: userData,
        referenceRoots: [{ source, target }],
      },
      includes: (file) =>
        !isRowMigratedDatabase(path.join(name, file.replace(databaseCompanion, ''))),
      mayVanish: (file, error) => isToleratedAppDataRace(file, sdkRoot, error),
    });
    const database = path.join(source, agentDatabase);
    const hasDatabase = lstatSync(database, { throwIfNoEntry: false })?.isFile();
    const copy = hasDatabase ? await this.#openDatabase(database) : null;
    const databases = copy ? new Map([[agentDatabase, copy]]) : undefined;
    return new AppDataPart(key, target, { tree, databases });
  }

  /** Returns null for a damaged database, which the application could not use either. */
  async #openDatabase(file: string): Promise<AppDatabaseCopy | null> {
    try {
      return await AppDatabaseCopy.open(file, this.#claim);
    } catch (error) {
      if (!hasErrorCode(error, 'SOURCE_DATABASE_DAMAGED')) throw error;
      log.warn('Leaving out a damaged database of an application', { name: path.basename(file) });
      return null;
    }
  }

  /** Returns where something goes. What the identity's own applications have stored stays in its place. */
  #place(name: string): string {
    const isTaken = existsSync(path.join(this.#root, name));
    const relativePath = name.split(path.sep).join('/');
    const occupied = { files: new Set(isTaken ? [relativePath] : []), parents: new Set<string>() };
    const placed = allocateClaimRelativePath({ relativePath }, occupied, () => true);
    return path.join(this.#root, placed.relativePath);
  }
}
