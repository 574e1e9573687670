import { getDevizovevPath } from '#main/lib/data/paths/path-manager.ts';
import { accessDenied, authorizeExistingPath } from '#main/lib/data/workspaces/authorize-path.ts';
import { getShell } from '#main/lib/desktop/shell.ts';

/** Opens the whole output of a summarised command in the user's text editor. Throws for any other file. */
export async function openStoredOutput(file: string): Promise<void> {
  const target = await authorizeExistingPath(file, [getDevizovevPath('tmp')]);
  if (!target.endsWith('-output.txt')) throw accessDenied('The file is no command output');
  await getShell().app.openPath(target);
}
