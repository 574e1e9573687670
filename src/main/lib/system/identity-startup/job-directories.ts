import { lstatSync, mkdirSync, readdirSync } from 'node:fs';
import path from 'node:path';
import * as z from 'zod';
import { selectiveDatabase } from '#main/lib/data/paths/data-locations.ts';
import { jobContainer, jobRoots } from '#main/lib/data/paths/path-layout.ts';
import { CodedError, errorCode } from '#shared/errors.ts';
import { isSelectiveJobId } from '#shared/selective-job-id.ts';
import { readBoundedFileSync } from '../claim-files/bounded-read.ts';
import { isClaimPathWithin } from '../claim-files/path-key.ts';
import { assertClaimRegularFile } from '../claim-files/regular-file.ts';
import {
  assertClaimPhysicalDirectory,
  bindClaimSourceRoot,
  resolveClaimSourcePath,
  type ClaimSourceRootBinding,
} from '../claim-files/source-root.ts';
import {
  createClaimDirectory,
  syncClaimDirectory,
  writeClaimFileSync,
} from '../claim-files/write-file.ts';
import type { SelectiveRoots } from '#main/lib/data/paths/startup-roots.ts';

/** Throws unless this process alone may write to the device's data. */
export type AssertExclusive = () => void;

/**
 * Each attempt to move the device's shared data into one identity is a numbered job with agent data of its
 * own. A number is never used twice as long as anything of its job is left.
 */
export class SelectiveJobDirectories {
  readonly #source: SelectiveRoots;
  readonly #assertExclusive: AssertExclusive;
  readonly #bindingFile: string;
  #lastJob = 0n;

  constructor(source: SelectiveRoots, assertExclusive: AssertExclusive) {
    if (!path.isAbsolute(source.userData) || !path.isAbsolute(source.sdkRoot)) {
      throw new CodedError('SELECTIVE_ROOT_INVALID');
    }
    this.#source = {
      userData: path.resolve(source.userData),
      sdkRoot: path.resolve(source.sdkRoot),
    };
    this.#assertExclusive = assertExclusive;
    const directory = path.join(this.#source.userData, 'identity-transition', 'v2');
    this.#bindingFile = path.join(directory, 'source-sdk-root.json');
  }

  roots(jobId: string): SelectiveRoots {
    return jobRoots(this.#source, jobId);
  }

  /** The roots of a job whose directories are there and where they were. */
  assertExists(jobId: string): SelectiveRoots {
    this.#assertExclusive();
    const roots = this.roots(jobId);
    this.#checkRecordedBinding(bindClaimSourceRoot(this.#source.sdkRoot));
    directoryIdentity(roots.userData);
    directoryIdentity(roots.sdkRoot);
    return roots;
  }

  /** Creates the next job. */
  allocate(): { jobId: string; roots: SelectiveRoots } {
    const { userData, sdkRoot } = this.#source;
    this.#assertExclusive();
    this.#pinSourceRoot();
    this.#assertRootsApart();
    this.#createContainer();
    if (directoryIdentity(userData) === directoryIdentity(sdkRoot)) {
      throw new CodedError('SELECTIVE_TARGET_ROOT_OVERLAP');
    }
    const container = jobContainer(sdkRoot);
    this.#lastJob = this.#highestJob();
    for (;;) {
      this.#assertExclusive();
      this.#lastJob += 1n;
      const jobId = String(this.#lastJob);
      const { backup } = selectiveDatabaseBackupPaths(userData, jobId);
      if (lstatSync(backup, { throwIfNoEntry: false })) continue;
      const roots = this.roots(jobId);
      assertClaimPhysicalDirectory(container);
      if (!createDirectory(roots.sdkRoot)) continue;
      syncClaimDirectory(container);
      this.#assertExclusive();
      syncClaimDirectory(roots.sdkRoot);
      return { jobId, roots };
    }
  }

  #highestJob(): bigint {
    let highest = this.#lastJob;
    const container = jobContainer(this.#source.sdkRoot);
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

  /** Records where a linked source root leads the first time, and insists on it ever after. */
  #pinSourceRoot(): void {
    const binding = bindClaimSourceRoot(this.#source.sdkRoot);
    if (this.#checkRecordedBinding(binding) || !binding) return;
    writeClaimFileSync(this.#bindingFile, JSON.stringify(binding), {
      assertCurrent: this.#assertExclusive,
    });
    syncClaimDirectory(path.dirname(path.dirname(this.#bindingFile)));
    syncClaimDirectory(this.#source.userData);
  }

  #checkRecordedBinding(binding: ClaimSourceRootBinding | null): boolean {
    if (!assertClaimRegularFile(this.#bindingFile, true)) return false;
    const text = readBoundedFileSync(this.#bindingFile).toString('utf8');
    const recorded = bindingSchema().parse(JSON.parse(text));
    // The directory itself may be another one, restored from a backup; its two names may not change.
    if (recorded.logical !== binding?.logical || recorded.physical !== binding.physical) {
      throw new CodedError('CLAIM_SOURCE_ROOT_CHANGED');
    }
    return true;
  }

  #assertRootsApart(): void {
    const { userData, sdkRoot } = this.#source;
    const resolved = [resolveClaimSourcePath(userData), resolveClaimSourcePath(sdkRoot)] as const;
    for (const [one, other] of [[userData, sdkRoot] as const, resolved]) {
      if (isClaimPathWithin(one, other) || isClaimPathWithin(other, one)) {
        throw new CodedError('SELECTIVE_TARGET_ROOT_OVERLAP');
      }
    }
  }

  #createContainer(): void {
    const { sdkRoot } = this.#source;
    this.#assertExclusive();
    createClaimDirectory(jobContainer(sdkRoot));
    // The parent may be reached through the same link as the root, and is not bound itself.
    syncClaimDirectory(path.dirname(resolveClaimSourcePath(sdkRoot)));
    syncClaimDirectory(sdkRoot);
  }
}

/** Where the shared database is, and where its copy goes before a job touches it. */
export function selectiveDatabaseBackupPaths(
  userData: string,
  jobId: string,
): { source: string; backup: string } {
  if (!isSelectiveJobId(jobId)) throw new CodedError('SELECTIVE_JOB_DIRECTORY_INVALID');
  const { directory, path: source } = selectiveDatabase(userData);
  return { source, backup: path.join(directory, `agents_${jobId}.db`) };
}

const bindingSchema = () =>
  z.strictObject({
    logical: z.string(),
    physical: z.string(),
    device: z.string(),
    inode: z.string(),
  });

/** Equal for two paths to one directory. */
function directoryIdentity(directory: string): string {
  assertClaimPhysicalDirectory(directory);
  const target = resolveClaimSourcePath(directory);
  const stat = lstatSync(target, { bigint: true, throwIfNoEntry: false });
  if (!stat) throw new CodedError('SELECTIVE_TARGET_MISSING');
  return `${stat.dev}:${stat.ino}`;
}

/** False when it is there already. */
function createDirectory(directory: string): boolean {
  try {
    mkdirSync(directory, { mode: 0o700 });
    return true;
  } catch (error) {
    if (errorCode(error) === 'EEXIST') return false;
    throw error;
  }
}
