import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { chmod, copyFile, lstat, mkdir, readdir, realpath, rm } from 'node:fs/promises';
import { homedir } from 'node:os';
import path from 'node:path';
import { readLocalIdentityStartup } from '#main/lib/system/identity-startup/startup-snapshot.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { isInstallationPath } from './installation.ts';

const uuid = /^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/i;

interface LegacyReuse {
  home: string;
  source: string;
  /** Lists the entries to copy. By default the whole source is copied. */
  layout?: { required: string[]; optional: string[] };
  destination: string;
  /** Throws if the copy is not usable. */
  validate: (candidate: string) => Promise<void>;
  install: (candidate: string) => Promise<void>;
  log: CategoryLogger;
}

/** Returns the directory that this identity shared with the whole device before it got one of its own. */
export function getLegacyRuntimeSdkRoot(
  startup: {
    mode: string;
    sdkDirName: string;
    deviceSdkDirName?: string;
  } | null = readLocalIdentityStartup(),
  home = homedir(),
): string | undefined {
  if (startup?.mode !== 'isolated') return undefined;
  const { deviceSdkDirName: name = '', sdkDirName } = startup;
  if (!name.startsWith('.') || !isInstallationPath(name) || /\.identity-env/i.test(name))
    return undefined;
  const prefix = `${name}.identity-env/`;
  const isDerived = sdkDirName.startsWith(prefix) && uuid.test(sdkDirName.slice(prefix.length));
  return isDerived ? path.join(home, name) : undefined;
}

/** Throws unless the path lies in the home directory and is reached without any link. */
export async function assertUnlinkedPath(file: string, home: string): Promise<void> {
  if (!isPathInside(home, file)) throw new Error('Runtime path escaped home');
  const expected = path.join(await realpath(home), path.relative(home, file));
  if (path.relative(expected, await realpath(file)) !== '')
    throw new Error('Linked runtime path is not reusable');
}

async function copyRuntimeEntry(source: string, target: string, home: string): Promise<void> {
  await assertUnlinkedPath(source, home);
  const stats = await lstat(source);
  if (stats.isDirectory()) {
    await mkdir(target, { recursive: true });
    for (const name of await readdir(source)) {
      await copyRuntimeEntry(path.join(source, name), path.join(target, name), home);
    }
    return;
  }
  if (!stats.isFile() || stats.nlink !== 1)
    throw new Error('Runtime entry is not a regular file or directory');
  await mkdir(path.dirname(target), { recursive: true });
  await copyFile(source, target);
  await chmod(target, stats.mode & 0o777);
}

/** Installs a checked copy of an older runtime. Returns false, leaving nothing behind, if that is not possible. */
export async function reuseLegacyRuntime(reuse: LegacyReuse): Promise<boolean> {
  const {
    home,
    source,
    layout: { required, optional } = { required: ['.'], optional: [] },
  } = reuse;
  if (!existsSync(source)) return false;
  const candidate = `${reuse.destination}.${randomUUID()}.tmp`;
  try {
    for (const entry of [
      ...required,
      ...optional.filter((name) => existsSync(path.join(source, name))),
    ]) {
      await copyRuntimeEntry(path.join(source, entry), path.join(candidate, entry), home);
    }
    await reuse.validate(candidate);
    await reuse.install(candidate);
    return true;
  } catch (error) {
    reuse.log.warn('Failed to reuse an older runtime', { source, error });
    return false;
  } finally {
    await rm(candidate, { recursive: true, force: true });
  }
}
