import { lstatSync, mkdirSync, readdirSync } from 'node:fs';
import path from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { PathManager } from '#main/lib/data/paths/path-manager.ts';
import { CodedError, errorCode } from '#shared/errors.ts';
import { isSelectiveJobId } from '#shared/selective-job-id.ts';
import { readBoundedFileSync } from '../claim-files/bounded-read.ts';
import { isClaimPathWithin } from '../claim-files/path-key.ts';
import { assertClaimRegularFile } from '../claim-files/regular-file.ts';
import {
  assertClaimPhysicalDirectory,
  bindClaimSourceRoot,
  matchesClaimSourceRootLocation,
  resolveClaimSourcePath,
  type ClaimSourceRootBinding,
} from '../claim-files/source-root.ts';
import { createClaimDirectory, writeClaimFileSync } from '../claim-files/write-file.ts';
import type { SelectiveDurability } from './durability.ts';
import type { SelectiveRoots } from '#main/lib/data/paths/startup-roots.ts';

/**
 * Creates and checks the numbered directories of migration jobs. A job id is never reused while its directory or
 * its database backup exists.
 */
export class SelectiveJobDirectories {
  readonly #source: SelectiveRoots;
  readonly #durability: SelectiveDurability;
  readonly #bindingFile: string;
  #lastJob = 0n;

  constructor(source: SelectiveRoots, durability: SelectiveDurability) {
    if (!path.isAbsolute(source.userData) || !path.isAbsolute(source.sdkRoot)) {
      throw new CodedError('SELECTIVE_ROOT_INVALID');
    }
    this.#source = Object.freeze({
      userData: path.resolve(source.userData),
      sdkRoot: path.resolve(source.sdkRoot),
    });
    this.#durability = durability;
    const directory = path.join(this.#source.userData, 'identity-transition', 'v2');
    this.#bindingFile = path.join(directory, 'source-sdk-root.json');
  }

  roots(jobId: string): SelectiveRoots {
    return PathManager.resolveJobRoots(this.#source, jobId);
  }

  /** Returns the job's roots. Throws if they are missing or the SDK root has moved. */
  assertExists(jobId: string): SelectiveRoots {
    this.#durability.assertExclusive();
    const roots = this.roots(jobId);
    this.#checkRecordedBinding(bindClaimSourceRoot(this.#source.sdkRoot));
    this.physical(roots.userData);
    this.physical(roots.sdkRoot);
    return roots;
  }

  /** Creates the directory of the next job. */
  allocate(): { jobId: string; roots: SelectiveRoots } {
    const { userData, sdkRoot } = this.#source;
    this.#durability.assertExclusive();
    this.#pinSourceRoot();
    this.#assertRootsDisjoint();
    this.ensureContainer(sdkRoot);
    if (isDeepStrictEqual(this.physical(userData), this.physical(sdkRoot))) {
      throw new CodedError('SELECTIVE_TARGET_ROOT_OVERLAP');
    }
    const container = PathManager.resolveJobContainer(sdkRoot);
    this.#lastJob = this.maximum();
    for (;;) {
      this.#durability.assertExclusive();
      this.#lastJob += 1n;
      const jobId = String(this.#lastJob);
      const { backup } = selectiveDatabaseBackupPaths(userData, jobId);
      if (lstatSync(backup, { throwIfNoEntry: false })) continue;
      const roots = this.roots(jobId);
      assertClaimPhysicalDirectory(container);
      if (!createDirectory(roots.sdkRoot)) continue;
      this.#durability.syncDirectory(container);
      this.#durability.assertExclusive();
      this.#durability.syncDirectory(roots.sdkRoot);
      return Object.freeze({ jobId, roots });
    }
  }

  /** Creates `root` and its job container. */
  ensureContainer(root: string): void {
    const { assertExclusive, syncDirectory } = this.#durability;
    assertExclusive();
    createClaimDirectory(PathManager.resolveJobContainer(root));
    // The parent is not bound, but may lie behind the same link as the root.
    syncDirectory(path.dirname(resolveClaimSourcePath(root)));
    syncDirectory(root);
  }

  /** Returns the device and inode numbers, which are equal for all paths to one directory. */
  physical(directory: string): { dev: string; ino: string } {
    assertClaimPhysicalDirectory(directory);
    const target = resolveClaimSourcePath(directory);
    const stat = lstatSync(target, { bigint: true, throwIfNoEntry: false });
    if (!stat) throw new CodedError('SELECTIVE_TARGET_MISSING');
    if (!stat.isDirectory()) throw new CodedError('SELECTIVE_JOB_DIRECTORY_INVALID');
    return { dev: String(stat.dev), ino: String(stat.ino) };
  }

  /** Returns the highest job id that exists or that this process has allocated. */
  maximum(): bigint {
    let highest = this.#lastJob;
    const container = PathManager.resolveJobContainer(this.#source.sdkRoot);
    for (const entry of readdirSync(container, { withFileTypes: true })) {
      if (!/^\d+$/.test(entry.name)) continue;
      if (!isSelectiveJobId(entry.name) || !entry.isDirectory()) {
        throw new CodedError('SELECTIVE_JOB_DIRECTORY_INVALID');
      }
      const job = BigInt(entry.name);
      if (job > highest) highest = job;
    }
    return highest;
  }

  /** Records the real path of a linked SDK root on first use. Throws if it has changed since. */
  #pinSourceRoot(): void {
    const binding = bindClaimSourceRoot(this.#source.sdkRoot);
    if (this.#checkRecordedBinding(binding) || !binding) return;
    writeClaimFileSync(this.#bindingFile, JSON.stringify(binding), {
      assertCurrent: this.#durability.assertExclusive,
      syncDirectory: this.#durability.syncDirectory,
    });
    this.#durability.syncDirectory(path.dirname(path.dirname(this.#bindingFile)));
    this.#durability.syncDirectory(this.#source.userData);
  }

  #checkRecordedBinding(binding: ClaimSourceRootBinding | null): boolean {
    if (!assertClaimRegularFile(this.#bindingFile, true)) return false;
    const text = readBoundedFileSync(this.#bindingFile).toString('utf8');
    if (!matchesClaimSourceRootLocation(JSON.parse(text), binding)) {
      throw new CodedError('CLAIM_SOURCE_ROOT_CHANGED');
    }
    return true;
  }

  #assertRootsDisjoint(): void {
    const { userData, sdkRoot } = this.#source;
    const resolved = [resolveClaimSourcePath(userData), resolveClaimSourcePath(sdkRoot)] as const;
    for (const [one, other] of [[userData, sdkRoot] as const, resolved]) {
      if (isClaimPathWithin(one, other) || isClaimPathWithin(other, one)) {
        throw new CodedError('SELECTIVE_TARGET_ROOT_OVERLAP');
      }
    }
  }
}

/** Returns the paths of the shared database and of its backup for a job. */
export function selectiveDatabaseBackupPaths(
  userData: string,
  jobId: string,
): { source: string; backup: string } {
  if (!isSelectiveJobId(jobId)) throw new CodedError('SELECTIVE_JOB_DIRECTORY_INVALID');
  const { directory, path: source } = PathManager.selectiveDatabase(userData);
  return { source, backup: path.join(directory, `agents_${jobId}.db`) };
}

/** Returns false if the directory already exists. */
function createDirectory(directory: string): boolean {
  try {
    mkdirSync(directory, { mode: 0o700 });
    return true;
  } catch (error) {
    if (errorCode(error) === 'EEXIST') return false;
    throw error;
  }
}
