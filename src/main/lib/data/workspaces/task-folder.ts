import { constants } from 'node:fs';
import { access, mkdir, realpath, stat } from 'node:fs/promises';
import path from 'node:path';
import { isPathInside } from '#platform/system/path-inside.ts';
import { CodedError, errorCode } from '#shared/errors.ts';
import { getDevizovevDir } from '../paths/path-manager.ts';
import { deleteSetting, getSetting, setSetting } from '../settings/settings.ts';

const settingKey = 'projectlessTaskFolder';
const longestName = 40;
/** Names that Windows keeps for devices. */
const reservedName = /^(?:con|prn|aux|nul|com\d|lpt\d)$/i;

/** The folder that the user has chosen for the directories of tasks; null for the application's own place. */
export function getTaskFolder(): string | null {
  const folder = getSetting(settingKey);
  return typeof folder === 'string' ? folder : null;
}

export async function setTaskFolder(folder: string | null): Promise<void> {
  if (folder === null) return deleteSetting(settingKey);
  // The way to it may lead over links, as to many home directories.
  const place = await realpath(folder).catch(() => folder);
  await validateConfiguredTaskFolder(place, getDevizovevDir());
  setSetting(settingKey, place);
}

/** Fails with "TASK_FOLDER_UNAVAILABLE" unless new tasks can have their directories in the chosen folder. */
export async function validateConfiguredTaskFolder(
  folder: string,
  applicationData: string,
): Promise<void> {
  const refuse = (reason: string, cause?: unknown): never => {
    const details = { kind: 'workspace', reason };
    throw new CodedError('TASK_FOLDER_UNAVAILABLE', { details, cause });
  };
  const isGone = (cause?: unknown): never =>
    refuse('Configured Projectless Task folder is unavailable', cause);
  // A link could lead somewhere else tomorrow.
  const place = await realpath(folder).catch(isGone);
  if (place !== folder || !(await stat(place)).isDirectory()) isGone();
  await access(folder, constants.R_OK | constants.W_OK | constants.X_OK).catch(isGone);
  const closed = await realpath(applicationData).catch(() => path.resolve(applicationData));
  if (isPathInside(closed, folder)) {
    refuse('Configured Projectless Task folder is inside the application data directory');
  }
}

/** Makes the directory of one task below that of the day, named after what the user asks for. */
export async function allocateProjectlessTaskDirectory(
  folder: string,
  request: string,
  today: Date,
): Promise<string> {
  const numbers = [today.getFullYear(), today.getMonth() + 1, today.getDate()];
  const day = numbers.map((number) => String(number).padStart(2, '0')).join('-');
  await mkdir(path.join(folder, day), { recursive: true });
  const name = nameTaskDirectory(request);
  for (let copy = 1; ; copy += 1) {
    const directory = path.join(folder, day, copy === 1 ? name : `${name}-${copy}`);
    try {
      await mkdir(directory);
      return directory;
    } catch (error) {
      if (errorCode(error) !== 'EEXIST') throw error;
    }
  }
}

/** The first words, of letters and digits only: all file systems take them, and commands need no quotes. */
function nameTaskDirectory(request: string): string {
  const text = request.normalize().replaceAll(/['’]/g, '');
  const words = text.match(/[\p{L}\p{M}\p{N}]+/gu) ?? ['task'];
  let name = '';
  for (const word of words) {
    const longer = name + (name && '-') + word;
    if (longer.length > longestName) break;
    name = longer;
  }
  // Chinese and Japanese may have no gap for a long time.
  name ||= Array.from(words[0]!).slice(0, longestName).join('');
  return reservedName.test(name) ? `${name}-task` : name;
}
