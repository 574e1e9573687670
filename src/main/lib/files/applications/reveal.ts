import { stat } from 'node:fs/promises';
import { getShell } from '#main/lib/desktop/shell.ts';
import type { ShellApp } from '#platform/shell/api.ts';
import { errorMessage, hasErrorCode } from '#shared/errors.ts';
import type { OpenResult } from '#shared/files/file-actions.ts';
import { isProgram } from '../access/programs.ts';
import { withSystemFileAccess } from '../access/system-file-access.ts';

/** Shows a file selected in its folder, or opens a folder. An `opener` does it instead and returns any error text. */
export async function reveal(
  resolvePath: () => Promise<string>,
  check: () => void = () => {},
  opener?: (file: string) => Promise<string | undefined>,
  desktop: Pick<ShellApp, 'openPath' | 'showInFolder'> = getShell().app,
): Promise<OpenResult> {
  try {
    return await withSystemFileAccess<OpenResult>(async () => {
      const file = await resolvePath();
      // Opening a macOS application bundle would start it.
      const isFolder = (await stat(file)).isDirectory() && !(await isProgram(file));
      check();
      let error: string | void;
      if (opener) error = await opener(file);
      else if (isFolder) error = await desktop.openPath(file).catch(errorMessage);
      else error = await desktop.showInFolder(file);
      if (error) return { success: false, reason: 'open_failed', error };
      check();
      return { success: true };
    }, check);
  } catch (error) {
    if (hasErrorCode(error, 'FILE_NOT_FOUND')) return { success: false, reason: 'not_found' };
    throw error;
  }
}
