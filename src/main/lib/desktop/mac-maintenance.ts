import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import * as z from 'zod';
import { getApplicationVersion } from '#main/lib/config/release.ts';
import { getDeviceUserDataDir } from '#main/lib/data/paths/path-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { type RunProgram, runProgram } from '#main/lib/system/run-program.ts';
import { delay } from '#shared/async/abort.ts';
import { buildValues } from '#shared/build-values.ts';
import { errorMessage } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';

const DMG_REDIRECT_MARKER = '.dmg-redirect.json';
const REDIRECT_WINDOW_MS = 60_000;
const MAX_REDIRECT_ATTEMPTS = 3;
const DOCK_ICON_CACHE_REPAIR_MIGRATION_MARKER_FILE = '.dock-icon-cache-repair.json';
const DOCK_RESTART_AFTER_ICON_REFRESH_DELAY_MS = 1500;

const diskImageBundle = /^\/Volumes\/[^/]+\/([^/]+\.app)\//;
const redirectMarkerSchema = z.object({ firstAttempt: z.number(), attempts: z.int() }).partial();
const log = createCategoryLogger('Maintenance');

interface DockRepairDeps {
  platform: string;
  isPackaged: boolean;
  userData: string;
  run: RunProgram;
  wait: (milliseconds: number) => Promise<void>;
  /** Missing if the application has no icon of its own in the Dock. */
  dock?: { show(): Promise<void> };
}

/**
 * Opens the installed application in place of a copy on a mounted disk image, which vanishes when the image is
 * ejected. Returns true if it did, and this process should end.
 */
export async function redirectFromDiskImage({
  platform = process.platform as string,
  isPackaged = buildValues.isPackaged,
  executable = process.execPath,
  applications = '/Applications',
  run = runProgram,
  mayRedirect = (): boolean => checkRedirectGuard(),
} = {}): Promise<boolean> {
  const bundleName = diskImageBundle.exec(executable)?.[1];
  if (platform !== 'darwin' || !isPackaged || !bundleName) return false;
  const installed = path.join(applications, bundleName);
  if (!existsSync(installed) || !mayRedirect()) return false;
  return (await run('open', ['-n', installed])).exitCode === 0;
}

/**
 * Counts a redirect from a mounted disk image to the installed application. Returns false once the
 * redirects look like a loop, and true if the guard itself fails.
 */
export function checkRedirectGuard(userData = getDeviceUserDataDir(), now = Date.now()): boolean {
  const marker = path.join(userData, DMG_REDIRECT_MARKER);
  const { firstAttempt = now, attempts: earlier = 0 } = readRedirectMarker(marker);
  // A clock that was set back must not make the window last until the old time comes again.
  const isExpired = Math.abs(now - firstAttempt) > REDIRECT_WINDOW_MS;
  const first = isExpired ? now : firstAttempt;
  const attempts = isExpired ? 1 : earlier + 1;
  try {
    writeFileSync(marker, JSON.stringify({ firstAttempt: first, attempts, lastAttempt: now }));
  } catch (error) {
    log.warn('Failed to check redirect guard (non-fatal)', { error: errorMessage(error) });
    return true;
  }
  if (attempts <= MAX_REDIRECT_ATTEMPTS) return true;
  log.error(`DMG redirect loop detected: ${attempts} attempts in ${now - first}ms, aborting`);
  return false;
}

function readRedirectMarker(marker: string): z.infer<typeof redirectMarkerSchema> {
  try {
    return redirectMarkerSchema.parse(parseJson(readFileSync(marker, 'utf8')));
  } catch {
    return {};
  }
}

/** Restarts the Dock once per installation, so that it drops the cached icon of an earlier version. */
export async function repairDockIconCacheOnce(
  deps: DockRepairDeps = {
    platform: process.platform,
    isPackaged: buildValues.isPackaged,
    userData: getDeviceUserDataDir(),
    run: runProgram,
    wait: delay,
  },
): Promise<void> {
  if (deps.platform !== 'darwin' || !deps.isPackaged) return;
  const migrationMarkerFile = DOCK_ICON_CACHE_REPAIR_MIGRATION_MARKER_FILE;
  const marker = path.join(deps.userData, migrationMarkerFile);
  if (existsSync(marker)) return;
  const version = getApplicationVersion();
  const content = JSON.stringify({ version, repairedAt: new Date().toISOString() });
  const data = { version, migrationMarkerFile };
  log.info('Scheduling one-time Dock icon cache repair migration', data);
  await deps.wait(DOCK_RESTART_AFTER_ICON_REFRESH_DELAY_MS);
  await restartDockForIconCacheRepair(deps);
  writeFileSync(marker, content);
}

async function restartDockForIconCacheRepair({ run, dock }: DockRepairDeps): Promise<void> {
  const { exitCode, stderr: error } = await run('killall', ['Dock'], { timeout: 3000 });
  if (exitCode === 0) log.info('Dock restarted by one-time icon cache repair migration');
  else log.warn('Failed to restart Dock by one-time icon cache repair migration', { error });
  await dock?.show().catch((cause: unknown) => {
    const data = { error: errorMessage(cause) };
    log.warn('Failed to show Dock icon after one-time repair migration', data);
  });
}
