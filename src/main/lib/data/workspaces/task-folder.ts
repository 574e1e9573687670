import { constants } from 'node:fs';
import { access, lstat, mkdir, realpath } from 'node:fs/promises';
import path from 'node:path';
import { isPathInside } from '#main/lib/system/path-inside.ts';
import { unavailable } from './prepare-directories.ts';

/** Fails unless new tasks can have their directories in the folder that the user has chosen for them. */
export async function validateConfiguredTaskFolder(
  folder: string,
  applicationData: string,
): Promise<void> {
  const facts = await lstat(folder).catch(() => undefined);
  if (!facts?.isDirectory() || (await realpath(folder)) !== path.resolve(folder)) {
    throw unavailable('Configured Projectless Task folder is unavailable');
  }
  await access(folder, constants.R_OK | constants.W_OK | constants.X_OK);
  const closed = await realpath(applicationData).catch(() => path.resolve(applicationData));
  if (isPathInside(closed, folder)) {
    throw unavailable(
      'Configured Projectless Task folder is inside the application data directory',
    );
  }
}

/** Makes the directory of one task below that of the day. */
export async function allocateProjectlessTaskDirectory(
  folder: string,
  taskId: string,
  today: Date,
): Promise<string> {
  const numbers = [today.getFullYear(), today.getMonth() + 1, today.getDate()];
  const day = numbers.map((number) => String(number).padStart(2, '0')).join('-');
  const directory = path.join(folder, day, taskId);
  await mkdir(directory, { recursive: true });
  return directory;
}
