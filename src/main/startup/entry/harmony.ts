import { existsSync, lstatSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import type { AppendDiagnostic } from '#main/lib/observability/start-log.ts';
import { ensureWritableDirectory } from '#main/lib/system/identity-startup/user-data-check.ts';
import { buildValues } from '#shared/build-values.ts';
import { errorMessage } from '#shared/errors.ts';
import { copyWithoutOverwriting } from './copy-tree.ts';

const DEFAULT_REAL_USER_HOME = '/storage/Users/currentUser';
const USER_DATA_PARENT_DIR_NAME = '.config';
const LEGACY_USER_DATA_PARENT_DIR_NAME = '.zevudazevud';
const OHOS_USER_DIR_MARKER = '.ohos-user-dir-active';

const identityStateEntries = [
  'data/agents.identity-v2.db',
  'data/agents.identity-v2.db-wal',
  'data/agents.identity-v2.db-shm',
  'data/.local-identity-format.json',
  'identity-transition/v2',
  'identity-claim/v1/bootstrap.json',
  'identity-claim/v1/source-selection.json',
  'identity-claim/v1/backup',
];

interface Options {
  /** The user-data directory inside the application's sandbox. */
  sandbox: string;
  userDataDirName: string;
  appendDiagnostic: AppendDiagnostic;
  environment?: NodeJS.ProcessEnv;
}

interface Redirect extends Required<Options> {
  realHome: string;
  persistent: string;
  legacy: string;
}

/** Marks the build as packaged and turns off the WebSocket library's add-ons, which HarmonyOS cannot load. */
export function applyHarmonyEntryPatches(
  environment = process.env,
  build: { isPackaged: boolean } = buildValues,
): void {
  build.isPackaged = true;
  environment.WS_NO_BUFFER_UTIL = '1';
  environment.WS_NO_UTF_8_VALIDATE = '1';
}

/**
 * Moves the home and user-data directories out of the sandbox into the user's real home, so that the data
 * outlives the sandbox. Returns the user-data directory, which is the sandbox if the real home is unusable.
 */
export function applyHarmonyUserDirPaths(options: Options): string {
  const { userDataDirName, environment = process.env } = options;
  const realHome = environment.DEVIZOVEV_OHOS_HOME || DEFAULT_REAL_USER_HOME;
  const redirect: Redirect = {
    ...options,
    environment,
    realHome,
    persistent: path.join(realHome, USER_DATA_PARENT_DIR_NAME, userDataDirName),
    legacy: path.join(realHome, LEGACY_USER_DATA_PARENT_DIR_NAME, userDataDirName),
  };
  try {
    ensureWritableDirectory(realHome);
    ensureWritableDirectory(redirect.persistent);
    return retainIdentitySource(redirect) ?? redirectToRealHome(redirect);
  } catch (error) {
    return fallbackToSandbox(redirect, errorMessage(error));
  }
}

/** Identity state is bound to its directory and must not be copied, so such a directory stays in use. */
function retainIdentitySource(redirect: Redirect): string | undefined {
  const { persistent, legacy, sandbox, realHome } = redirect;
  if (hasEstablishedUserData(persistent)) return undefined;
  const retained = [
    { userData: legacy, home: realHome },
    { userData: sandbox, home: sandbox },
  ].find(({ userData }) => hasIdentityState(userData));
  if (!retained) return undefined;
  setHome(redirect, retained.home);
  redirect.appendDiagnostic('entry.ohos.identitySourceRetained', retained);
  return retained.userData;
}

function redirectToRealHome(redirect: Redirect): string {
  const { persistent, sandbox, realHome } = redirect;
  migrateLegacyUserData(redirect);
  migrateSandboxUserData(redirect);
  setHome(redirect, realHome);
  const details = { home: realHome, userData: persistent, source: 'real-user-dir' };
  redirect.appendDiagnostic('entry.ohos.homeRedirect', details);
  try {
    writeFileSync(path.join(sandbox, OHOS_USER_DIR_MARKER), persistent);
  } catch {
    // The marker only improves the diagnosis of a later fallback.
  }
  return persistent;
}

function migrateLegacyUserData(redirect: Redirect): void {
  migrate(redirect, 'legacy', () => rmSync(redirect.legacy, { recursive: true }));
}

function migrateSandboxUserData(redirect: Redirect): void {
  migrate(redirect, 'sandbox', () => {
    rmSync(redirect.sandbox, { recursive: true });
    ensureWritableDirectory(redirect.sandbox);
  });
}

/** Copies one source into the persistent directory, and clears the source only if all of it arrived. */
function migrate(redirect: Redirect, source: 'legacy' | 'sandbox', clear: () => void): void {
  const { [source]: from, persistent: to, appendDiagnostic } = redirect;
  const event = `entry.ohos.${source}UserData`;
  let skipped: string[];
  try {
    if (path.resolve(from) === path.resolve(to) || hasEstablishedUserData(to)) return;
    if (hasIdentityState(from) || !existsSync(from)) return;
    skipped = copyWithoutOverwriting(from, to);
    appendDiagnostic(`${event}Migrated`, { from, to });
  } catch (error) {
    appendDiagnostic(`${event}Migrate.failed`, { from, error: errorMessage(error) });
    return;
  }
  try {
    if (skipped.length > 0) throw new Error(`Entries were not copied: ${skipped.join(', ')}`);
    clear();
    appendDiagnostic(`${event}Cleared`, { dir: from });
  } catch (error) {
    appendDiagnostic(`${event}Clear.failed`, { dir: from, error: errorMessage(error) });
  }
}

function fallbackToSandbox(redirect: Redirect, error: string): string {
  const { sandbox, realHome, environment } = redirect;
  try {
    mkdirSync(sandbox, { recursive: true, mode: 0o700 });
  } catch {
    // The user-data check reports a directory that cannot be created.
  }
  setHome(redirect, sandbox);
  const hadUserDirData = existsSync(path.join(sandbox, OHOS_USER_DIR_MARKER));
  if (hadUserDirData) environment.DEVIZOVEV_OHOS_DATA_IN_USER_DIR = '1';
  const details = { attempted: realHome, home: sandbox, hadUserDirData, error };
  redirect.appendDiagnostic('entry.ohos.homeRedirect.fallback', details);
  console.error('[Entry] OHOS real-home/userData redirect failed; fell back to sandbox', details);
  return sandbox;
}

function setHome({ environment }: Redirect, home: string): void {
  environment.HOME = home;
  environment.USERPROFILE = home;
}

function hasEstablishedUserData(directory: string): boolean {
  return hasEntryPath(path.join(directory, 'data/agents.db')) || hasIdentityState(directory);
}

function hasIdentityState(directory: string): boolean {
  if (identityStateEntries.some((entry) => hasEntryPath(path.join(directory, entry)))) return true;
  try {
    return /^[1-9]\d*$/.test(readFileSync(path.join(directory, 'identity-isolation.flag'), 'utf8'));
  } catch {
    return false;
  }
}

function hasEntryPath(file: string): boolean {
  return lstatSync(file, { throwIfNoEntry: false }) !== undefined;
}
