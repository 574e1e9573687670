import { constants } from 'node:fs';
import { access, stat } from 'node:fs/promises';
import path from 'node:path';

const programs =
  /\.(?:desktop|appimage|jar|run|sh|bash|app|command|terminal|workflow|exe|com|scr|msi|bat|cmd|ps1|lnk|vbs|wsf|hta)$/i;

/** Returns whether opening the file would run code, which an agent may have written. */
export async function isProgram(file: string): Promise<boolean> {
  if (programs.test(file)) return true;
  if (path.extname(file) !== '' || !(await stat(file)).isFile()) return false;
  return access(file, constants.X_OK).then(
    () => true,
    () => false,
  );
}
