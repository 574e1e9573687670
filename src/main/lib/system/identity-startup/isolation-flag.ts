import { lstatSync } from 'node:fs';
import path from 'node:path';
import { jobRoots } from '#main/lib/data/paths/path-layout.ts';
import { CodedError } from '#shared/errors.ts';
import { isSelectiveJobId } from '#shared/selective-job-id.ts';
import { readBoundedFileSync } from '../claim-files/bounded-read.ts';
import { writeClaimFileSync } from '../claim-files/write-file.ts';
import { FixedValue } from '../fixed-value.ts';
import { SelectiveJobDirectories } from './job-directories.ts';
import type { SelectiveRoots } from '#main/lib/data/paths/startup-roots.ts';

/** Whether this launch runs on the device's data or in the environment of a finished migration job. */
export type IdentityIsolationStartup = Readonly<{
  source: SelectiveRoots;
  active: Readonly<{ jobId: string; roots: SelectiveRoots }> | null;
  /**
   * The flag or the directory of its job, when it is there but cannot be used. Going on would show its owner
   * an old or empty system and write into it, so the start has to end with a message.
   */
  unavailablePath?: string;
}>;

const noEnvironment = '0';
const installed = new FixedValue<IdentityIsolationStartup>();

/** "0" or the number of the active job; null when there is no flag or it is damaged. */
export function readIdentityIsolationFlag(userData: string): string | null {
  try {
    const content = readBoundedFileSync(flagFile(userData)).toString('utf8');
    return isPointer(content) ? content : null;
  } catch {
    return null;
  }
}

/**
 * Decides the environment of the next launch; this one keeps its own. The check throws when this process may
 * no longer decide it.
 */
export function writeIdentityIsolationFlag(
  userData: string,
  value: string,
  hooks: { assertCurrent: () => void; onPublished?: () => void },
): void {
  if (!isPointer(value)) throw new CodedError('IDENTITY_ISOLATION_FLAG_INVALID');
  writeClaimFileSync(flagFile(userData), value, hooks);
}

export function resolveIdentityIsolationStartup(source: SelectiveRoots): IdentityIsolationStartup {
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
    const roots = new SelectiveJobDirectories(resolved, () => {}).assertExists(jobId);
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

/** What this launch decided, or would decide if it has not yet. */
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
