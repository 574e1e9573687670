import { randomBytes, randomUUID } from 'node:crypto';
import { mkdir, readdir, rm, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { sha256Hex } from '#main/lib/system/digest.ts';
import type { AppAccess } from '#shared/apps/access.ts';
import { errorMessage } from '#shared/errors.ts';
import type { NkappFormat } from '#shared/apps/manifest.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { defaultPackageLimits } from '../../constants.ts';
import {
  mapInspectionError,
  mapMutationError,
  NkappPackageManagementError,
  packageInvalid,
} from './errors.ts';
import type { PackageInspection } from '../inspect.ts';
import type { AppPackageLifecycle } from '../lifecycle/package-lifecycle.ts';
import type { OriginVerification } from '../signatures/origin-verification.ts';
import type { InstallationRecord } from '../store/installation-record.ts';
import type { InstallCandidate } from '../store/install-package.ts';
import type { AppPackageManager, UninstallOptions } from '../store/package-manager.ts';
import { describeInstalledAccess } from './installed-access.ts';
import { isPackageFileName } from './local-archives.ts';

const defaultStageTtlMs = 15 * 60_000;
const maxTokenDraws = 8;
const tokenForm = /^[\da-f]{32,128}$/i;

/** The installed packages of an identity. */
export type PackageStore = Pick<AppPackageManager, 'list' | 'inspectLocalArchive' | 'hasData'>;

/** What runs, installs and removes the applications of an identity. */
export type PackageLifecycle = Pick<
  AppPackageLifecycle,
  | 'disable'
  | 'enable'
  | 'getActivationFailure'
  | 'install'
  | 'listDamaged'
  | 'managementSnapshot'
  | 'onManagementChanged'
  | 'removeDamaged'
  | 'uninstall'
>;

/** Who stages packages: a window of the identity, or one of its applications. */
export interface PackageCaller {
  readonly identityKey: string;
  readonly appId?: string;
}

interface Options {
  readonly stagingRoot: string;
  readonly lifecycle: PackageLifecycle;
  readonly packageStore: PackageStore;
  /** Finds out who has signed a package. */
  readonly verifyOrigin: (archivePath: string, signal?: AbortSignal) => Promise<OriginVerification>;
  /** Asks the user whether to install a package that nobody vouches for, or that an application wants to install. */
  readonly confirmOrigin: (
    inspection: PackageInspection,
    { origin }: OriginVerification,
    caller: PackageCaller,
  ) => Promise<boolean>;
  /** Asks the user whether an application may remove another one. Without it, none can. */
  readonly confirmRemoval?: (appId: string, caller: PackageCaller) => Promise<boolean>;
  /** Throws if the identity may not install applications. */
  readonly assertUserAccess: () => void;
  readonly log: Pick<CategoryLogger, 'warn'>;
  readonly protectedAppIds?: ReadonlySet<string>;
  readonly canReplaceProtectedApp?: (appId: string) => boolean;
  readonly now?: () => number;
  readonly tokenFactory?: () => string;
  readonly stageTtlMs?: number;
}

/** A checked package that waits for the decision to install it. */
export interface StagedPackage {
  readonly token: string;
  readonly package: { readonly appId: string; readonly version: string };
  readonly archiveSha256: string;
  readonly inspection: PackageInspection;
  readonly originVerification: OriginVerification;
}

interface StagingRecord extends StagedPackage {
  readonly ownerKey: string;
  readonly expiresAt: number;
  readonly file: string;
}

export interface InstalledSummary {
  readonly appId: string;
  readonly installationId: string;
  readonly name: string;
  readonly version: string;
  readonly description?: string;
  readonly author?: string;
  readonly format: NkappFormat;
  readonly unavailableReason?: string;
  readonly enabled: boolean;
  readonly canUninstall: boolean;
  readonly canUpdate: boolean;
}

export interface StagedInstallRequest {
  readonly token: string;
  /** "market" packages come from the marketplace. The user has chosen "local" ones, and has seen their origin. */
  readonly channel: 'market' | 'local';
  readonly conflictStrategy: 'replace' | 'abort';
  readonly beforeCommit?: (candidate: InstallCandidate) => void | Promise<void>;
}

/** Installs and removes applications on request. A package is staged first, and belongs to who has staged it. */
export class NkappPackageManagementService {
  readonly #options: Options;
  readonly #staged = new Map<string, StagingRecord>();
  readonly #stageTtlMs: number;
  readonly #now: () => number;
  #directory: Promise<string> | undefined;

  constructor(options: Options) {
    const { stageTtlMs = defaultStageTtlMs, now = Date.now } = options;
    if (!Number.isSafeInteger(stageTtlMs) || stageTtlMs <= 0) {
      throw new TypeError('stageTtlMs must be a positive safe integer');
    }
    this.#options = options;
    this.#stageTtlMs = stageTtlMs;
    this.#now = now;
  }

  async listInstalled(
    _caller: PackageCaller,
    { allowProtectedReplace = false }: { allowProtectedReplace?: boolean } = {},
  ): Promise<readonly InstalledSummary[]> {
    this.#options.assertUserAccess();
    const records = await this.#options.packageStore.list();
    return records.map((record) => this.#summarize(record, allowProtectedReplace));
  }

  /** Returns whether an application of this id has stored anything, also one that was removed. */
  hasData(appId: string): Promise<boolean> {
    return this.#options.packageStore.hasData(appId);
  }

  /** Returns what an installed application may do. */
  async describeAccess(appId: string): Promise<AppAccess[] | undefined> {
    const records = await this.#options.packageStore.list();
    const record = records.find((each) => each.appId === appId);
    return record && describeInstalledAccess(record);
  }

  #summarize(record: InstallationRecord, allowProtectedReplace: boolean): InstalledSummary {
    const { lifecycle, protectedAppIds, canReplaceProtectedApp } = this.#options;
    const { appId, installationId, operationId, name, version, manifest } = record;
    const { description, author, manifestVersion } = manifest;
    const unavailableReason = lifecycle.getActivationFailure(appId, operationId);
    const isProtected = protectedAppIds?.has(appId) === true;
    return Object.freeze({
      appId,
      installationId,
      name,
      version,
      ...(description !== undefined && { description }),
      ...(author !== undefined && { author }),
      format: `nkapp-v${manifestVersion}` as const,
      ...(unavailableReason !== undefined && { unavailableReason }),
      enabled: lifecycle.managementSnapshot.items.some(
        (item) => item.appId === appId && item.enabled,
      ),
      canUninstall: !isProtected,
      canUpdate:
        !isProtected || (allowProtectedReplace && canReplaceProtectedApp?.(appId) === true),
    });
  }

  /** Checks a package that arrives as text, and keeps it for its installation. */
  stageArchive(
    caller: PackageCaller,
    { fileName, contentBase64 }: { fileName: string; contentBase64: string },
    signal?: AbortSignal,
  ): Promise<StagedPackage> {
    return this.stageContent(caller, { fileName, content: decodeArchive(contentBase64) }, signal);
  }

  async stageContent(
    caller: PackageCaller,
    { fileName, content }: { fileName: string; content: Uint8Array },
    signal?: AbortSignal,
  ): Promise<StagedPackage> {
    this.#options.assertUserAccess();
    if (!isPackageFileName(fileName) || content.length > defaultPackageLimits.maxArchiveBytes) {
      throw packageInvalid('Expected a .nkapp file of at most 256 MiB');
    }
    this.#directory ??= this.#prepareDirectory().catch((error: unknown) => {
      this.#directory = undefined;
      throw error;
    });
    const directory = await this.#directory;
    this.#removeExpired();
    const file = path.join(directory, `${randomUUID()}.nkapp`);
    try {
      await writeFile(file, content, { flag: 'wx', mode: 0o600, signal });
      const { packageStore, verifyOrigin } = this.#options;
      const originVerification = await verifyOrigin(file, signal);
      const inspection = await packageStore.inspectLocalArchive(file, originVerification, signal);
      signal?.throwIfAborted();
      const { id: appId, version } = inspection.manifest;
      const staged: StagedPackage = {
        token: this.createUniqueToken(),
        package: { appId, version },
        archiveSha256: sha256Hex(content),
        inspection,
        originVerification,
      };
      const expiresAt = this.#now() + this.#stageTtlMs;
      const record = { ...staged, ownerKey: ownerKeyOf(caller), expiresAt, file };
      this.#staged.set(staged.token, record);
      return staged;
    } catch (error) {
      await this.#removeFile(file);
      throw mapInspectionError(error);
    }
  }

  /** Installs a staged package. If that fails, the package stays for another attempt. */
  async installStaged(
    caller: PackageCaller,
    { token, channel, conflictStrategy, beforeCommit }: StagedInstallRequest,
    signal?: AbortSignal,
  ): Promise<{ readonly warnings: readonly string[] }> {
    const { assertUserAccess, lifecycle, confirmOrigin, verifyOrigin } = this.#options;
    assertUserAccess();
    const record = this.requireOwnedRecord(ownerKeyOf(caller), token);
    const { archiveSha256, file, inspection } = record;
    this.#assertReplaceable(record.package.appId);
    // Nobody else can install or remove it meanwhile.
    this.#staged.delete(record.token);
    try {
      // The key of the package may have been revoked since it was staged.
      const originVerification = await verifyOrigin(file, signal);
      const isChosen = caller.appId === undefined;
      const isKnown = channel === 'local' && record.originVerification.origin === 'unofficial';
      const isAccepted =
        (isChosen && (isKnown || originVerification.origin === 'official')) ||
        (await confirmOrigin(inspection, originVerification, caller));
      if (!isAccepted) throw new Error('origin-install-cancelled');
      assertUserAccess();
      const { warnings } = await lifecycle.install(file, {
        conflictStrategy,
        expectedArchiveSha256: archiveSha256,
        originVerification,
        isFromFile: channel === 'local',
        ...(beforeCommit && { beforeCommit }),
        ...(signal && { signal }),
      });
      await this.#removeFile(file);
      return { warnings: [...warnings] };
    } catch (error) {
      this.#staged.set(record.token, record);
      throw mapMutationError(error);
    }
  }

  async discardStaged(caller: PackageCaller, token: string): Promise<void> {
    const record = this.requireOwnedRecord(ownerKeyOf(caller), token);
    this.#staged.delete(record.token);
    await this.#removeFile(record.file);
  }

  async uninstall(
    caller: PackageCaller,
    appId: string,
    options: UninstallOptions = {},
  ): Promise<void> {
    const { assertUserAccess, confirmRemoval, lifecycle, protectedAppIds } = this.#options;
    assertUserAccess();
    if (protectedAppIds?.has(appId)) throw protectedApp();
    if (caller.appId !== undefined && !(await confirmRemoval?.(appId, caller))) {
      const message = 'The user wants to keep the application';
      throw new NkappPackageManagementError('APP_PACKAGE_CANCELLED', message);
    }
    try {
      await lifecycle.uninstall(appId, options);
    } catch (error) {
      throw mapMutationError(error);
    }
  }

  createUniqueToken(): string {
    const { tokenFactory = () => randomBytes(32).toString('hex') } = this.#options;
    for (let draw = 0; draw < maxTokenDraws; draw++) {
      const token = tokenFactory();
      if (!tokenForm.test(token)) {
        throw new TypeError('tokenFactory must return a hexadecimal token');
      }
      if (!this.#staged.has(token.toLowerCase())) return token.toLowerCase();
    }
    const message = 'Could not allocate a unique package staging token';
    throw new NkappPackageManagementError('APP_PACKAGE_OPERATION_FAILED', message);
  }

  requireOwnedRecord(ownerKey: string, token: string): StagingRecord {
    this.#removeExpired();
    const record = this.#staged.get(token.toLowerCase());
    if (!record) throw expired('The staged NKAPP package does not exist or has expired');
    if (record.ownerKey === ownerKey) return record;
    throw expired('The staged NKAPP package does not belong to this caller');
  }

  #assertReplaceable(appId: string): void {
    const { protectedAppIds, canReplaceProtectedApp } = this.#options;
    if (protectedAppIds?.has(appId) && canReplaceProtectedApp?.(appId) !== true)
      throw protectedApp();
  }

  /** Creates the staging directory, without what an earlier run has left in it. */
  async #prepareDirectory(): Promise<string> {
    const directory = path.resolve(this.#options.stagingRoot);
    await mkdir(directory, { recursive: true, mode: 0o700 });
    const left = await readdir(directory);
    await Promise.all(left.map((name) => this.#removeFile(path.join(directory, name))));
    return directory;
  }

  #removeExpired(): void {
    const now = this.#now();
    for (const [token, { expiresAt, file }] of this.#staged) {
      if (expiresAt > now) continue;
      this.#staged.delete(token);
      void this.#removeFile(file);
    }
  }

  /** A file that cannot be removed now is removed at the next start. */
  async #removeFile(file: string): Promise<void> {
    await rm(file, { force: true }).catch((error: unknown) => {
      const data = { error: errorMessage(error) };
      this.#options.log.warn('Failed to clean expired NKAPP staging file', data);
    });
  }
}

function ownerKeyOf({ identityKey, appId }: PackageCaller): string {
  return JSON.stringify([identityKey, appId ?? null]);
}

function expired(message: string): Error {
  return new NkappPackageManagementError('APP_PACKAGE_STAGE_EXPIRED', message);
}

function protectedApp(): Error {
  const message = 'The NKAPP is part of the product';
  return new NkappPackageManagementError('APP_PACKAGE_PROTECTED', message);
}

/** Decodes Base64 text in its canonical form. Throws for any other text. */
export function decodeArchive(text: string): Buffer {
  const content = Buffer.from(text, 'base64');
  if (content.length > 0 && content.toString('base64') === text) return content;
  throw packageInvalid('The NKAPP archive payload is not valid Base64');
}
