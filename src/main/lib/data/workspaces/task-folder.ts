import { constants } from 'node:fs';
import { access, mkdir, realpath, stat } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { isPathInside } from '#platform/system/path-inside.ts';
import { CodedError, errorCode } from '#shared/errors.ts';
import { getDevizovevDir } from '../paths/path-manager.ts';
import { defineSetting } from '../settings/define-setting.ts';
import { deleteSetting, getSetting, setSetting } from '../settings/settings.ts';

const taskFolderSetting = defineSetting({
  key: 'projectlessTaskFolder',
  schema: z.string().nullable(),
  default: null,
  scope: 'identity',
  formerScope: 'device',
});
const maxNameLength = 40;
/** Names that Windows keeps for devices. */
const reservedName = /^(?:con|prn|aux|nul|com\d|lpt\d)$/i;

/** Returns the folder that the user chose for task directories, or null for the default location. */
export function getTaskFolder(): string | null {
  return getSetting(taskFolderSetting);
}

export async function setTaskFolder(folder: string | null): Promise<void> {
  if (folder === null) return deleteSetting(taskFolderSetting);
  // The path may contain links, as that of many home directories does.
  const realPath = await realpath(folder).catch(() => folder);
  await validateConfiguredTaskFolder(realPath, getDevizovevDir());
  setSetting(taskFolderSetting, realPath);
}

/** Throws `TASK_FOLDER_UNAVAILABLE` unless task directories can be created in the folder. */
export async function validateConfiguredTaskFolder(
  folder: string,
  applicationData: string,
): Promise<void> {
  const refuse = (message: string, cause?: unknown): never => {
    const details = { kind: 'workspace', reason: 'TASK_FOLDER_UNAVAILABLE' };
    throw new CodedError('TASK_FOLDER_UNAVAILABLE', { message, details, cause });
  };
  const unavailable = (cause?: unknown): never =>
    refuse('Configured Projectless Task folder is unavailable', cause);
  // Links are refused, because their target can change later.
  const realPath = await realpath(folder).catch(unavailable);
  if (realPath !== folder || !(await stat(realPath)).isDirectory()) unavailable();
  await access(folder, constants.R_OK | constants.W_OK | constants.X_OK).catch(unavailable);
  const dataDirectory = await realpath(applicationData).catch(() => path.resolve(applicationData));
  if (isPathInside(dataDirectory, folder)) {
    refuse('Configured Projectless Task folder is inside the application data directory');
  }
}

/** Creates a task's directory below today's date, named after the user's request. */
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

/**
 * Builds a name from the first words. Letters and digits work on every file system and need no quoting in
 * commands.
 */
function nameTaskDirectory(request: string): string {
  const text = request.normalize().replaceAll(/['’]/g, '');
  const words = text.match(/[\p{L}\p{M}\p{N}]+/gu) ?? ['task'];
  let name = '';
  for (const word of words) {
    const longer = name + (name && '-') + word;
    if (longer.length > maxNameLength) break;
    name = longer;
  }
  // Chinese and Japanese text may have no word break within the limit.
  name ||= Array.from(words[0]!).slice(0, maxNameLength).join('');
  return reservedName.test(name) ? `${name}-task` : name;
}
