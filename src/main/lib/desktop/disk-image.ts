import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { readProgramOutput } from '#main/lib/system/program-output.ts';
import { runProgram as runSystemProgram } from '#main/lib/system/run-program.ts';
import { buildValues } from '#shared/build-values.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

export interface DmgMount {
  isDmgMount: boolean;
  execPath: string;
  platform: string;
}

const volumes = '/Volumes/';
/** macOS runs an application from a random path below this folder if it was never moved after the download. */
const translocationFolder = '/AppTranslocation/';
const mountPoint = /<key>mount-point<\/key>\s*<string>([^<]*)<\/string>/g;
const entities: Record<string, string> = { lt: '<', gt: '>', quot: '"', apos: "'", amp: '&' };

interface Options {
  platform?: string;
  isPackaged?: boolean;
  execPath?: string;
  runProgram?: typeof runSystemProgram;
  log?: CategoryLogger;
}

/** Finds out whether the application runs from a mounted disk image, where it vanishes with the image. Never throws. */
export async function detectDmgMount(options: Options = {}): Promise<DmgMount> {
  const { platform = process.platform, isPackaged = buildValues.isPackaged } = options;
  const { execPath = process.execPath, log = createCategoryLogger('DiskImage') } = options;
  const answer = (isDmgMount: boolean): DmgMount => ({ isDmgMount, execPath, platform });
  if (platform !== 'darwin' || !isPackaged) return answer(false);
  if (execPath.includes(translocationFolder)) {
    log.warn('App is running under App Translocation (likely from DMG)');
    return answer(true);
  }
  if (!execPath.startsWith(volumes)) return answer(false);
  const mountPoints = await getDmgMountPoints({ ...options, log });
  const isMounted = mountPoints.some((point) => `${execPath}/`.startsWith(`${point}/`));
  if (isMounted) log.info('App is running from DMG mount point', { mountPoints });
  return answer(isMounted);
}

/** Returns where the attached disk images are mounted, or an empty list if the system does not say. */
export async function getDmgMountPoints({
  runProgram = runSystemProgram,
  log = createCategoryLogger('DiskImage'),
}: Pick<Options, 'runProgram' | 'log'> = {}): Promise<string[]> {
  try {
    const properties = await readProgramOutput(runProgram, 'hdiutil', ['info', '-plist'], {
      timeout: 5000,
    });
    return Array.from(properties.matchAll(mountPoint), ([, text]) => decodeEntities(text!));
  } catch (error) {
    log.warn('Failed to get DMG mount points via hdiutil', { error: errorMessage(error) });
    return [];
  }
}

function decodeEntities(text: string): string {
  return text.replace(/&(\w+);/g, (entity, name: string) => entities[name] ?? entity);
}
