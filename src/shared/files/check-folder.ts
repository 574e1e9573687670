/** The folder in which the agent keeps files that only serve to check a result. */
export const checkFolderName = '.check';

/** The office scripts write this into the `.gitignore` of each such folder that they make. */
export const checkFolderMark =
  '# Only holds files for checking a result, and may be deleted at any time.\n*\n';

/** Returns whether the path names such a folder, or lies in one. */
export function isCheckFile(file: string): boolean {
  return file.split(/[/\\]/).includes(checkFolderName);
}
