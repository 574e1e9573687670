import { randomUUID } from 'node:crypto';
import { lstat, mkdir, rename, stat } from 'node:fs/promises';
import path from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { withTemporaryDirectory } from '#main/lib/system/temporary-directory.ts';
import { unpackZip } from '#main/lib/system/unpack.ts';
import { CodedError, errorMessage, hasErrorCode } from '#shared/errors.ts';
import { escapeHidden } from '#shared/hidden-characters.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { WorkbenchAccess, WorkbenchFile } from '#shared/workbenches/records.ts';
import { captureVadavorInstallOwner, type VadavorInstallOwner } from '../install-owner.ts';
import { readExtractedVadavorManifest, readNewWorkbenchPackage } from '../manifest.ts';
import { getExternalRovodizeDir } from '../paths.ts';
import { HOST_VADAVOR_PACKAGES, type workbenchRegistry } from '../registry.ts';
import { describeGuestAccess } from '../security-policy.ts';
import type { WorkbenchPackage, WorkbenchRuntimeConfig, WorkbenchRuntimePort } from '../types.ts';
import type { VadavorInstallLock } from './install-lock.ts';
import { toInstallErrorCode, type trackVadavorInstallOutcome } from './install-outcome.ts';
import {
  createInstallProgressReporter,
  type InstallProgressReporter,
  type VadavorInstallProgressHub,
} from './install-progress.ts';
import {
  removeInstalledVadavorDir,
  removeStaged,
  renameDirWithRetry,
  resolvePackageDir,
  stagePackage,
  type SwapDeps,
  swapPackage,
} from './package-swap.ts';
import { ensureIdentityVadavorReady } from './recovery.ts';
import { removeRovodizEkillPlugin } from './skill-plugin.ts';

export interface InstallDeps {
  registry: typeof workbenchRegistry;
  /** Returns what runs the packages, if that has started. */
  getRuntime: () => WorkbenchRuntimePort | undefined;
  lock: VadavorInstallLock;
  hub: VadavorInstallProgressHub;
  track: typeof trackVadavorInstallOutcome;
  log: CategoryLogger;
}

interface ZipRequest {
  vadavorId: string;
  zipPath: string;
  taskId?: string;
  /** What the market allows the package. Files from elsewhere are allowed nothing. */
  allowedOrigins?: readonly string[];
  /** The version that the market has promised. */
  version?: string;
  /** What the user has agreed to. The market answers for its own packages. */
  access?: WorkbenchAccess;
}

interface InstalledVersion {
  vadavorId: string;
  fromVersion: string;
  toVersion: string;
}

const packageLimits = { maxEntries: 5000, maxBytes: 256 * 1024 ** 2 };
const unknownVersion = '0.0.0';

/** Installs packages from archives on this computer, and removes installed ones. */
export class VadavorLocalInstallService {
  readonly #deps: InstallDeps;

  constructor(deps: InstallDeps) {
    this.#deps = deps;
  }

  /** Throws unless the path names an existing archive. */
  async assertValidZipPath(file: string): Promise<void> {
    const stats = path.isAbsolute(file) ? await stat(file).catch(() => undefined) : undefined;
    if (!stats?.isFile()) throw new CodedError('VADAVOR_ZIP_NOT_FOUND');
    if (path.extname(file).toLowerCase() !== '.zip') throw new CodedError('VADAVOR_ZIP_INVALID');
  }

  /** Says what the package of an archive is, and what it may reach. `allowedOrigins` is what the market allows it. */
  async inspectLocalZip(
    zipPath: string,
    allowedOrigins?: readonly string[],
  ): Promise<WorkbenchFile> {
    const { registry } = this.#deps;
    await this.assertValidZipPath(zipPath);
    await registry.init();
    return this.#withExtracted(zipPath, async (directory) => {
      const { manifest, config } = await readNewWorkbenchPackage(directory);
      const { id, name, version, description, nameZh, descriptionZh } = manifest;
      const installed = registry.get(id);
      return {
        name,
        version,
        description,
        nameZh,
        descriptionZh,
        access: describeGuestAccess(config.mcp?.security, allowedOrigins),
        ...(installed && {
          installedVersion: installed.manifest.version ?? unknownVersion,
          installedName: escapeHidden(installed.manifest.name),
          installedAccess: describeGuestAccess(
            installed.config.mcp?.security,
            installed.allowedOrigins,
          ),
        }),
      };
    });
  }

  /**
   * Installs the package of an archive, whichever it is, or updates it. It may reach nothing else than `access`, to which
   * the user has agreed.
   */
  async installFromLocalZip({
    access = describeGuestAccess(undefined),
    ...request
  }: Omit<ZipRequest, 'vadavorId'>): Promise<InstalledVersion> {
    await this.assertValidZipPath(request.zipPath);
    const { id } = await this.#withExtracted(
      request.zipPath,
      async (_directory, manifest) => manifest,
    );
    return this.updateFromLocalZip({ ...request, access, vadavorId: id });
  }

  /**
   * Puts the package of an archive in the place of the installed version, or installs it. With a caller's reporter, the
   * caller records the outcome.
   */
  async updateFromLocalZip(
    request: ZipRequest,
    given?: InstallProgressReporter,
  ): Promise<InstalledVersion> {
    const { vadavorId, taskId = randomUUID() } = request;
    const { registry, lock, hub, track } = this.#deps;
    await registry.init();
    const owner = captureVadavorInstallOwner();
    const operation = registry.get(vadavorId) ? 'update' : 'install';
    const reporter =
      given ??
      createInstallProgressReporter({ taskId, vadavorId, operation, withDownload: false }, hub);
    const outcome = { operation, vadavorId, source: 'local_zip' } as const;
    try {
      const installed = await lock.run(vadavorId, () => this.#install(request, reporter, owner));
      const { fromVersion, toVersion } = installed;
      if (!given) {
        track({ ...outcome, fromVersion, toVersion });
        reporter.succeed();
      }
      return installed;
    } catch (error) {
      const code = toInstallErrorCode(error);
      reporter.fail(code);
      if (!given) track({ ...outcome, errorCode: code });
      throw error;
    }
  }

  async uninstallVadavor({
    vadavorId,
  }: {
    vadavorId: string;
  }): Promise<{ vadavorId: string; removedDir: string }> {
    const { lock, track, log } = this.#deps;
    const outcome = { operation: 'uninstall', vadavorId } as const;
    try {
      await ensureIdentityVadavorReady();
      const owner = captureVadavorInstallOwner();
      const removedDir = await lock.run(vadavorId, () => this.#uninstall(vadavorId, owner));
      log.info('Vadavor uninstalled', { vadavorId, removedDir });
      track(outcome);
      return { vadavorId, removedDir };
    } catch (error) {
      track({ ...outcome, errorCode: toInstallErrorCode(error) });
      throw error;
    }
  }

  async #install(
    { vadavorId, zipPath, allowedOrigins = [], version: promised, access }: ZipRequest,
    reporter: InstallProgressReporter,
    owner: VadavorInstallOwner,
  ): Promise<InstalledVersion> {
    const { registry, getRuntime } = this.#deps;
    owner.assertCurrent();
    await this.assertValidZipPath(zipPath);
    const installed = registry.get(vadavorId);
    if (installed) await this.assertReplaceable(vadavorId);
    const target = installed?.directory ?? path.join(getExternalRovodizeDir(), vadavorId);
    const staged = stagePackage(getExternalRovodizeDir(), target);
    reporter.reportPhase('extract', 0);
    return this.#withExtracted(zipPath, async (packageDir, { id, version }) => {
      const isPromised = !promised || !version || version === promised;
      if (id !== vadavorId || !isPromised) throw new CodedError('VADAVOR_ID_MISMATCH');
      reporter.attachVadavorId(id);
      reporter.reportPhase('extract', 100);
      // A package that could not be used must not replace one that works.
      const { config } = await readNewWorkbenchPackage(packageDir);
      const isAgreed =
        !access || isDeepStrictEqual(describeGuestAccess(config.mcp?.security), access);
      if (!isAgreed) throw new CodedError('VADAVOR_PREVIEW_VERSION_CHANGED');
      const other = findRival(registry.list(), config, target);
      if (other) {
        const message = `${other.manifest.name} already uses the id, the folder or the server name`;
        throw new CodedError('INVALID_WORKBENCH_PACKAGE', { message });
      }
      owner.assertCurrent();
      reporter.reportPhase('install', 0);
      const stop = () => getRuntime()?.teardownVadavorRuntime(id, { clearPersistedState: false });
      await stop();
      const activate = async (): Promise<void> => {
        // A task may have started the previous version again in the meantime.
        await stop();
        await this.#activate(id, allowedOrigins, owner);
      };
      const previous = installed?.allowedOrigins;
      // If the application is killed now, either version may start next. Neither may have the rights of the other.
      const common = previous?.filter((origin) => allowedOrigins.includes(origin)) ?? [];
      registry.setAllowedOrigins(id, common);
      try {
        await swapPackage(packageDir, staged, activate, this.#swapDeps(owner));
      } catch (error) {
        await this.#restoreOrigins(id, previous);
        throw error;
      }
      reporter.reportPhase('install', 100);
      return {
        vadavorId: id,
        fromVersion: installed?.manifest.version ?? unknownVersion,
        toVersion: version ?? unknownVersion,
      };
    });
  }

  async #activate(
    vadavorId: string,
    allowedOrigins: readonly string[],
    owner: VadavorInstallOwner,
  ): Promise<void> {
    const { registry, getRuntime } = this.#deps;
    registry.setAllowedOrigins(vadavorId, allowedOrigins);
    await registry.refresh();
    owner.assertCurrent();
    const active = registry.get(vadavorId);
    if (!active) throw new CodedError('INVALID_WORKBENCH_PACKAGE');
    await getRuntime()?.activate?.(active.config);
    owner.assertCurrent();
  }

  /** Never rejects: the caller reports why the installation has failed. */
  async #restoreOrigins(vadavorId: string, origins: readonly string[] | undefined): Promise<void> {
    const { registry, log } = this.#deps;
    try {
      registry.setAllowedOrigins(vadavorId, origins);
      await registry.refresh();
    } catch (error) {
      const fields = { vadavorId, error: errorMessage(error) };
      log.warn('Failed to restore the origins of a workbench package', fields);
    }
  }

  /** The package is moved aside first, so that a directory that cannot be removed keeps its data. */
  async #uninstall(vadavorId: string, owner: VadavorInstallOwner): Promise<string> {
    const { registry, getRuntime, log } = this.#deps;
    const directory = await this.#getRemovableDirectory(vadavorId);
    const staged = stagePackage(getExternalRovodizeDir(), directory);
    const deps = this.#swapDeps(owner);
    owner.assertCurrent();
    const runtime = getRuntime();
    await runtime?.teardownVadavorRuntime(vadavorId, { clearPersistedState: false });
    await removeStaged(staged, log);
    await mkdir(staged.directory, { recursive: true, mode: 0o700 });
    await renameDirWithRetry(directory, staged.removed, deps, 'remove');
    try {
      await runtime?.teardownVadavorRuntime(vadavorId, { clearPersistedState: true });
    } catch (error) {
      await rename(staged.removed, directory);
      throw error;
    }
    await removeInstalledVadavorDir(staged.removed, log);
    await removeStaged(staged, log);
    await removeRovodizEkillPlugin(vadavorId);
    owner.assertCurrent();
    registry.setAllowedOrigins(vadavorId, undefined);
    await registry.refresh();
    return directory;
  }

  async #getRemovableDirectory(vadavorId: string): Promise<string> {
    const { registry } = this.#deps;
    await registry.init();
    const installed = registry.get(vadavorId);
    if (!installed) throw new CodedError('VADAVOR_NOT_INSTALLED');
    if (installed.source === 'builtin' || isModeManaged(vadavorId)) {
      throw new CodedError('VADAVOR_BUILTIN_PROTECTED');
    }
    if (!isInInstallRoot(installed.directory)) throw new CodedError('VADAVOR_NOT_MANAGED');
    return installed.directory;
  }

  /** Throws if an update must not replace the installed package. */
  async assertReplaceable(vadavorId: string): Promise<void> {
    const directory = await this.#getRemovableDirectory(vadavorId);
    // The link leads to the folder of the package's author.
    if ((await lstat(directory)).isSymbolicLink()) throw new CodedError('VADAVOR_NOT_MANAGED');
  }

  async #withExtracted<Result>(
    zipPath: string,
    work: (
      directory: string,
      manifest: Awaited<ReturnType<typeof readExtractedVadavorManifest>>,
    ) => Promise<Result>,
  ): Promise<Result> {
    const { log } = this.#deps;
    return withTemporaryDirectory('vadavor-local-install-', async (temporary) => {
      await unpackZip(zipPath, temporary, packageLimits).catch((cause: unknown) => {
        if (!hasErrorCode(cause, 'ARCHIVE_REFUSED')) throw cause;
        throw new CodedError('VADAVOR_ZIP_INVALID', { cause });
      });
      const directory = await resolvePackageDir(temporary, log);
      return work(
        directory,
        await readExtractedVadavorManifest(directory, 'VADAVOR_ZIP_INVALID', log),
      );
    });
  }

  #swapDeps(owner: VadavorInstallOwner): SwapDeps {
    const { log, registry } = this.#deps;
    return { log, assertOwner: () => owner.assertCurrent(), refresh: () => registry.refresh() };
  }
}

/** Returns another package that would be replaced or hidden. Some file systems ignore the case of names. */
function findRival(
  packages: readonly WorkbenchPackage[],
  { vadavorId, mcp }: WorkbenchRuntimeConfig,
  target: string,
): WorkbenchPackage | undefined {
  const folder = target.toLowerCase();
  return packages.find(({ manifest: { id }, directory, mcpServerName }) => {
    if (id === vadavorId) return false;
    const isSameName = id.toLowerCase() === vadavorId.toLowerCase();
    const isSameServer = mcp !== undefined && mcpServerName === mcp.serverName;
    return isSameName || isSameServer || directory.toLowerCase() === folder;
  });
}

function isModeManaged(vadavorId: string): boolean {
  return HOST_VADAVOR_PACKAGES.some((one) => one.vadavorId === vadavorId);
}

function isInInstallRoot(directory: string): boolean {
  return path.dirname(directory) === path.resolve(getExternalRovodizeDir());
}
