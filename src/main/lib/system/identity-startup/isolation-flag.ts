import { lstatSync } from 'node:fs';
import path from 'node:path';
import { jobRoots } from '#main/lib/data/paths/path-layout.ts';
import { CodedError } from '#shared/errors.ts';
import { deepFreeze } from '#shared/profile/merge.ts';
import { isSelectiveJobId } from '#shared/selective-job-id.ts';
import { readBoundedFileSync } from '../claim-files/bounded-read.ts';
import { writeClaimFileSync } from '../claim-files/write-file.ts';
import { FixedValue } from '../fixed-value.ts';
import type { SelectiveDurability } from './durability.ts';
import { SelectiveJobDirectories } from './job-directories.ts';
import type { SelectiveRoots } from '#main/lib/data/paths/startup-roots.ts';

/** Says whether this launch runs on the device's data or in the environment of a finished migration job. */
export type IdentityIsolationStartup = Readonly<{
  source: SelectiveRoots;
  active: Readonly<{ jobId: string; roots: SelectiveRoots }> | null;
  /**
   * The flag file or the job's directory, if it cannot be used. The start must then stop with a message;
   * otherwise the user would see old or empty data and write into it.
   */
  unavailablePath?: string;
}>;

const noEnvironment = '0';
const installed = new FixedValue<IdentityIsolationStartup>();

/** Lets start-up check a job without owning the device's data, and refuses any write. */
const readOnly: SelectiveDurability = {
  assertExclusive() {},
  syncDirectory() {
    throw new CodedError('IDENTITY_STARTUP_READ_ONLY');
  },
};

/** Returns "0" or the active job id. Returns null if the flag is missing or damaged. */
export function readIdentityIsolationFlag(userData: string): string | null {
  try {
    const content = readBoundedFileSync(flagFile(userData)).toString('utf8');
    return isPointer(content) ? content : null;
  } catch {
    return null;
  }
}

/** Selects the environment of the next launch. This launch keeps its own. */
export function writeIdentityIsolationFlag(
  userData: string,
  value: string,
  { assertExclusive, syncDirectory }: SelectiveDurability,
  assertCurrent: () => void,
  onPublished?: () => void,
): void {
  if (!isPointer(value)) throw new CodedError('IDENTITY_ISOLATION_FLAG_INVALID');
  writeClaimFileSync(flagFile(userData), value, {
    assertCurrent() {
      assertExclusive();
      assertCurrent();
    },
    onPublished,
    syncDirectory,
  });
}

/** Reads the flag and checks the job that it names. Installs nothing. */
export function resolveIdentityIsolationStartup(source: SelectiveRoots): IdentityIsolationStartup {
  return deepFreeze(readEnvironment(source));
}

function readEnvironment(source: SelectiveRoots): IdentityIsolationStartup {
  const resolved = {
    userData: path.resolve(source.userData),
    sdkRoot: path.resolve(source.sdkRoot),
  };
  const jobId = readIdentityIsolationFlag(resolved.userData);
  if (jobId === null) {
    const flag = flagFile(resolved.userData);
    const isDamaged = lstatSync(flag, { throwIfNoEntry: false }) !== undefined;
    return { source: resolved, active: null, ...(isDamaged && { unavailablePath: flag }) };
  }
  if (jobId === noEnvironment) return { source: resolved, active: null };
  try {
    const roots = new SelectiveJobDirectories(resolved, readOnly).assertExists(jobId);
    return { source: resolved, active: { jobId, roots } };
  } catch {
    const unavailablePath = jobRoots(resolved, jobId).sdkRoot;
    return { source: resolved, active: null, unavailablePath };
  }
}

export function readIdentityIsolationStartup(): IdentityIsolationStartup | null {
  return installed.read();
}

export function installIdentityIsolationStartup(startup: IdentityIsolationStartup): void {
  installed.install(startup);
}

/** Returns the installed record, or resolves a new one if none is installed yet. */
export function identityIsolationStartupFor(source: SelectiveRoots): IdentityIsolationStartup {
  const startup = installed.read();
  if (!startup) return resolveIdentityIsolationStartup(source);
  const isSame =
    startup.source.userData === path.resolve(source.userData) &&
    startup.source.sdkRoot === path.resolve(source.sdkRoot);
  if (!isSame) throw new CodedError('IDENTITY_STARTUP_SOURCE_CHANGED');
  return startup;
}

function flagFile(userData: string): string {
  return path.join(userData, 'identity-isolation.flag');
}

function isPointer(value: string): boolean {
  return value === noEnvironment || isSelectiveJobId(value);
}
