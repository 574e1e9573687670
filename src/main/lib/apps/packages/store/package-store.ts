import { lstat, mkdir, readdir, readFile, rm } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { createFileAtomic } from '#main/lib/system/atomic-file.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import { isAppId } from '#shared/apps/structure.ts';
import { errorMessage } from '#shared/errors.ts';
import { isPlainRecord } from '#shared/json.ts';
import {
  createShortDirectoryName,
  packageStoreLayout,
  REGISTRY_SCHEMA_VERSION,
} from '../../constants.ts';
import { AppPackageError } from '../errors.ts';
import {
  type InstallationRecord,
  installationRecordSchema,
  operationIdSchema,
} from './installation-record.ts';
import { journalSchema, type OperationJournal } from './journal.ts';
import {
  assertMember,
  corrupted,
  exists,
  ignoreMissing,
  storeError,
  toJson,
  writeJsonAtomically,
} from './store-files.ts';

const shortName = /^[\da-f]{12}$/;
const incomingPrefix = '.incoming-';
const legacyVersions = 'versions';
const journalFile = 'journal.json';

/** A record that does not describe a managed package. It stays in the file until it is replaced or removed. */
export interface RejectedRecord {
  readonly value: unknown;
  readonly message: string;
}

/** The current installation of every application. */
export interface InstallationRegistry {
  readonly schemaVersion: number;
  readonly apps: Map<string, InstallationRecord>;
  readonly rejectedApps: Map<string, RejectedRecord>;
  /** Applications of the product that the user has removed. They are not installed again by themselves. */
  builtinInstallSuppressions?: readonly string[];
}

const registryFileSchema = z.object({
  schemaVersion: z.number(),
  apps: z.custom<Record<string, unknown>>(isPlainRecord),
  builtinInstallSuppressions: z.array(z.string()).optional(),
});

/** Where the files of an installation lie. Older stores have a directory for each application. */
export type PackageLocation =
  | { readonly layout: 'flat'; readonly appId: string; readonly directory: string }
  | {
      readonly layout: 'legacy-version';
      readonly appId: string;
      readonly archiveSha256: string;
      readonly operationId: string;
    };

/** The files of installed packages, the registry that names the current ones, and the journals of running changes. */
export class AppPackageStore {
  readonly rootDir: string;
  readonly packagesDir: string;
  readonly transactionsDir: string;
  readonly #registryFile: string;
  readonly #markerFile: string;

  constructor(rootDir: string) {
    if (!rootDir.trim()) {
      throw storeError('APP_PACKAGE_ROOT_NOT_MANAGED', 'state', '包管理器根目录不能为空。');
    }
    this.rootDir = path.resolve(rootDir);
    this.packagesDir = path.join(this.rootDir, packageStoreLayout.packages);
    this.transactionsDir = path.join(this.rootDir, packageStoreLayout.transactions);
    this.#registryFile = path.join(this.rootDir, packageStoreLayout.registry);
    this.#markerFile = path.join(this.rootDir, packageStoreLayout.marker);
  }

  /** Creates the store, or completes one whose creation was interrupted. Never takes over a foreign directory. */
  async createLayout(): Promise<void> {
    await mkdir(this.rootDir, { recursive: true, mode: 0o700 });
    const names = await readdir(this.rootDir);
    if (names.includes(packageStoreLayout.marker)) return;
    const own: readonly string[] = Object.values(packageStoreLayout);
    const foreign = names.filter((name) => !own.some((known) => name.includes(known)));
    if (foreign.length > 0) throw invalidMarker();
    for (const directory of [this.packagesDir, this.transactionsDir]) {
      await mkdir(directory, { recursive: true, mode: 0o700 });
    }
    const registry = { schemaVersion: REGISTRY_SCHEMA_VERSION, apps: {} };
    await createFileAtomic(this.#registryFile, toJson(registry));
    // The marker comes last: with it, everything else must be there.
    await createFileAtomic(this.#markerFile, packageStoreLayout.markerText);
  }

  async assertManagedLayout(): Promise<void> {
    await assertMember(this.rootDir, 'directory', '包管理器根路径');
    await assertMember(this.#markerFile, 'file', '包管理器根目录标记');
    await assertMember(this.packagesDir, 'directory', '多版本应用目录');
    await assertMember(this.transactionsDir, 'directory', '事务目录');
    await assertMember(this.#registryFile, 'file', '安装状态文件');
    const marker = await readFile(this.#markerFile, 'utf8');
    if (marker !== packageStoreLayout.markerText) throw invalidMarker();
  }

  async readRegistry(): Promise<InstallationRegistry> {
    try {
      await assertMember(this.#registryFile, 'file', '安装状态文件');
      const content: unknown = JSON.parse(await readFile(this.#registryFile, 'utf8'));
      const { schemaVersion, apps, builtinInstallSuppressions } = registryFileSchema.parse(content);
      const registry: InstallationRegistry = {
        schemaVersion,
        apps: new Map(),
        rejectedApps: new Map(),
        ...(builtinInstallSuppressions && { builtinInstallSuppressions }),
      };
      for (const [appId, value] of Object.entries(apps)) {
        try {
          registry.apps.set(appId, this.#checkRecord(appId, value));
        } catch (error) {
          registry.rejectedApps.set(appId, { value, message: errorMessage(error) });
        }
      }
      return registry;
    } catch (error) {
      if (error instanceof AppPackageError) throw error;
      throw storeError('APP_PACKAGE_STATE_CORRUPTED', 'state', '无法读取安装状态文件。', {
        cause: error,
      });
    }
  }

  /** Throws unless the record belongs to the application and to a version directory of the store. */
  #checkRecord(appId: string, value: unknown): InstallationRecord {
    const { data: record, error } = installationRecordSchema.safeParse(value);
    if (!record)
      throw corrupted(`安装记录格式无效：${error.issues[0]?.path.join('.')}。`, { appId });
    this.packageLocation(record);
    const { manifest } = record;
    if (
      record.appId === appId &&
      manifest.id === appId &&
      manifest.name === record.name &&
      manifest.version === record.version
    ) {
      return record;
    }
    throw corrupted('安装记录与受管版本目录或 Manifest 身份不一致。', { appId });
  }

  async changeRegistry(
    change: (registry: InstallationRegistry) => void,
    assertCurrent?: () => void,
  ): Promise<void> {
    const registry = await this.readRegistry();
    change(registry);
    await this.writeRegistry(registry, assertCurrent);
  }

  /** Replaces the registry. `assertCurrent` runs last; if it throws, nothing changes. */
  async writeRegistry(
    { schemaVersion, apps, rejectedApps, builtinInstallSuppressions }: InstallationRegistry,
    assertCurrent?: () => void,
  ): Promise<void> {
    if (await exists(this.#registryFile)) {
      await assertMember(this.#registryFile, 'file', '安装状态文件');
    }
    for (const [appId, record] of apps) this.#checkRecord(appId, record);
    const rejected = Array.from(rejectedApps, ([appId, { value }]) => [appId, value] as const);
    const content = {
      schemaVersion,
      apps: Object.fromEntries<unknown>([...rejected, ...apps]),
      ...(builtinInstallSuppressions && { builtinInstallSuppressions }),
    };
    await writeJsonAtomically(this.#registryFile, content, assertCurrent);
  }

  /** Returns where the record's files must lie. Throws if it names any other place. */
  packageLocation(record: InstallationRecord): PackageLocation {
    const { appId, archiveSha256, operationId, packageRoot } = record;
    const flat = {
      layout: 'flat',
      appId,
      directory: createShortDirectoryName(operationId),
    } as const;
    const legacy = { layout: 'legacy-version', appId, archiveSha256, operationId } as const;
    const location = [flat, legacy].find(
      (candidate) => this.resolvePackageLocation(candidate) === packageRoot,
    );
    if (isAppId(appId) && location) return location;
    throw corrupted('安装记录指向了非受管版本目录。', { appId });
  }

  resolvePackageLocation(location: PackageLocation): string {
    if (location.layout === 'legacy-version') {
      const { appId, archiveSha256, operationId } = location;
      return this.#join(legacyVersions, appId, `${archiveSha256.slice(0, 16)}-${operationId}`);
    }
    if (location.layout !== 'flat') throw new Error('未知应用包布局。');
    if (!shortName.test(location.directory)) throw new Error('应用包短目录名无效。');
    return this.#join(location.directory);
  }

  #join(...segments: string[]): string {
    const directory = path.join(this.packagesDir, ...segments);
    if (isPathInside(this.packagesDir, directory)) return directory;
    throw corrupted('安装记录指向了非受管版本目录。');
  }

  /** Returns all version directories, also those that no record names. */
  async listVersionDirectories(): Promise<string[]> {
    const names = await readdir(this.packagesDir);
    const flat = names.filter((name) => shortName.test(name)).map((name) => this.#join(name));
    const legacyRoot = this.#join(legacyVersions);
    const legacy: string[] = [];
    for (const appId of await readdir(legacyRoot).catch(() => [])) {
      const versions = await readdir(path.join(legacyRoot, appId)).catch(() => []);
      legacy.push(...versions.map((name) => path.join(legacyRoot, appId, name)));
    }
    return [...flat, ...legacy];
  }

  /** Returns whether nothing on disk or in the registry uses the short name of the operation. */
  async operationDirectoryAvailable(operationId: string): Promise<boolean> {
    await this.assertManagedLayout();
    const name = createShortDirectoryName(operationId);
    const packageRoot = this.#join(name);
    const places = [packageRoot, ...this.#operationDirectories(operationId)];
    for (const place of places) if (await exists(place)) return false;
    const { apps, rejectedApps } = await this.readRegistry();
    const records = [...apps.values(), ...Array.from(rejectedApps.values(), ({ value }) => value)];
    return !records.some((record) => mayBelongTo(record, packageRoot));
  }

  /** Returns the directory of an operation. One that brings a new package has a name of its own. */
  operationDirectory(operationId: string, isIncoming: boolean): string {
    const [ordinary, incoming] = this.#operationDirectories(operationId);
    return isIncoming ? incoming : ordinary;
  }

  #operationDirectories(operationId: string): [string, string] {
    const name = createShortDirectoryName(operationId);
    return [
      path.join(this.transactionsDir, name),
      path.join(this.transactionsDir, incomingPrefix + name),
    ];
  }

  /** Returns the directories that earlier operations have left behind. */
  async listOperationDirectories(): Promise<string[]> {
    const names = await readdir(this.transactionsDir);
    return names
      .filter((name) => shortName.test(name.replace(incomingPrefix, '')))
      .map((name) => path.join(this.transactionsDir, name));
  }

  /** Returns the journal of an operation, or undefined if it has not written one yet. */
  async readJournal(
    directory: string,
    appId?: string,
    operationId?: string,
  ): Promise<OperationJournal | undefined> {
    await this.#assertOperationDirectory(directory, appId, operationId);
    if (!(await exists(directory))) return undefined;
    await assertMember(directory, 'directory', '安装事务目录');
    const file = path.join(directory, journalFile);
    if (!(await exists(file))) return undefined;
    await assertMember(file, 'file', '安装事务日志');
    try {
      const journal = journalSchema.parse(JSON.parse(await readFile(file, 'utf8')));
      const isExpected =
        journal.appId === (appId ?? journal.appId) &&
        journal.operationId === (operationId ?? journal.operationId) &&
        this.#operationDirectories(journal.operationId).includes(directory);
      if (!isExpected) throw new Error('The journal belongs to another operation');
      return journal;
    } catch (error) {
      const details = { ...(appId && { appId }), ...(operationId && { operationId }) };
      throw storeError('APP_PACKAGE_STATE_CORRUPTED', 'recover', '无法读取安装事务日志。', {
        details,
        cause: error,
      });
    }
  }

  async writeJournal(directory: string, journal: OperationJournal): Promise<void> {
    await writeJsonAtomically(path.join(directory, journalFile), journal);
  }

  /** Deletes the directory of an operation. Does nothing if it is gone. */
  async removeTransaction(directory: string, appId?: string, operationId?: string): Promise<void> {
    await this.#assertOperationDirectory(directory, appId, operationId);
    const stats = await lstat(directory).catch(ignoreMissing);
    if (!stats) return;
    if (!stats.isDirectory()) {
      const message = '拒绝清理符号链接事务目录。';
      throw storeError('APP_PACKAGE_STORE_IO_FAILED', 'recover', message);
    }
    await rm(directory, { recursive: true, force: true, maxRetries: 3 });
  }

  async #assertOperationDirectory(
    directory: string,
    appId: string | undefined,
    operationId: string | undefined,
  ): Promise<void> {
    const isOwn =
      operationId === undefined
        ? path.dirname(directory) === this.transactionsDir
        : this.#operationDirectories(operationId).includes(directory);
    if (!isOwn || (appId !== undefined && !isAppId(appId))) {
      throw storeError('APP_PACKAGE_STATE_CORRUPTED', 'recover', '安装事务目录无效。');
    }
    await this.assertManagedLayout();
  }

  /** Throws if the files of an installation are not where its record says. */
  async assertPackageRoot(record: InstallationRecord): Promise<void> {
    const packageRoot = this.resolvePackageLocation(this.packageLocation(record));
    await assertMember(packageRoot, 'directory', '应用版本目录');
    await assertMember(path.join(packageRoot, 'manifest.json'), 'file', '应用清单');
  }

  /** Keeps a copy of a record that is about to be removed because it is damaged. */
  async backupDamagedRecord(appId: string, record: unknown, name: string): Promise<void> {
    const directory = await this.#createSetAsideDirectory();
    const file = path.join(directory, `record-${name}.json`);
    await writeJsonAtomically(file, { appId, record });
  }

  async #createSetAsideDirectory(): Promise<string> {
    const directory = path.join(this.rootDir, packageStoreLayout.setAside);
    await mkdir(directory, { recursive: true, mode: 0o700 });
    await assertMember(directory, 'directory', '保留目录');
    return directory;
  }

  /** Returns where an operation directory is kept if nobody can tell how to finish or undo it. */
  async reserveSetAsidePath(directory: string): Promise<string> {
    const name = path.basename(directory).replace(incomingPrefix, '');
    return path.join(await this.#createSetAsideDirectory(), `${name}-${Date.now()}`);
  }
}

/** Returns whether a version directory may be that of a record, which can be damaged. */
export function mayBelongTo(record: unknown, directory: string): boolean {
  if (!isPlainRecord(record)) return false;
  const { operationId, packageRoot } = record;
  const { success, data: id = '' } = operationIdSchema.safeParse(operationId);
  const name = path.basename(directory);
  if (success && (name === createShortDirectoryName(id) || name.endsWith(`-${id}`))) return true;
  const root = typeof packageRoot === 'string' ? path.resolve(packageRoot) : '';
  return root.toLowerCase() === directory.toLowerCase();
}

/** Returns the application and version in a version directory. Throws if it does not tell. */
export async function readPackageManifestIdentity(
  directory: string,
): Promise<{ appId: string; version: string }> {
  await assertMember(directory, 'directory', '应用版本目录');
  const file = path.join(directory, 'manifest.json');
  const stats = await lstat(file).catch(ignoreMissing);
  if (!stats?.isFile()) throw new Error('包清单必须是普通文件，已保留。');
  const manifest: unknown = JSON.parse(await readFile(file, 'utf8'));
  if (!isPlainRecord(manifest)) throw new Error('包清单格式无效，已保留。');
  const { id, version } = manifest;
  if (typeof id !== 'string' || typeof version !== 'string' || !version) {
    throw new Error('包清单缺少应用身份，已保留。');
  }
  if (!isAppId(id)) throw new Error('应用 id 无效。');
  return { appId: id, version };
}

function invalidMarker(): AppPackageError {
  return storeError('APP_PACKAGE_ROOT_NOT_MANAGED', 'state', '包管理器根目录标记无效。');
}
