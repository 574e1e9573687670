import type { CategoryLogger } from '#shared/logger.ts';
import { type HostSystem, thisHost } from './host-system.ts';
import { IS_HARMONY } from './runtime-platform.ts';

const PARAM_BIN_CANDIDATES = ['/system/bin/param', '/bin/param', 'param'];

let majorVersion: number | null | undefined;

/** Returns the major version of HarmonyOS, or null elsewhere. The first call settles the answer. */
export function getHarmonyMajorVersion(log: CategoryLogger): number | null {
  if (majorVersion === undefined) majorVersion = IS_HARMONY ? detectHarmonyVersion(log) : null;
  return majorVersion;
}

/** Asks the system parameter tool for the major version. Returns null if it does not answer. */
export function detectHarmonyVersion(log: CategoryLogger, host = thisHost): number | null {
  for (const tool of PARAM_BIN_CANDIDATES) {
    const fullName = readFullName(tool, host);
    const digits = /(?<!\d)(\d+)\.\d+/.exec(fullName)?.[1];
    if (!digits) continue;
    const major = Number(digits);
    log.info('Detected HarmonyOS version', { fullName, major });
    return major;
  }
  log.warn('Failed to detect HarmonyOS version via param, will assume legacy layout');
  return null;
}

function readFullName(tool: string, host: HostSystem): string {
  try {
    return host.runSync(tool, ['get', 'const.ohos.fullname'], { timeout: 3000 }).trim();
  } catch {
    return '';
  }
}
