interface Installation {
  isMac: boolean;
  isPackaged: boolean;
  executablePath: string;
  pathExists: (path: string) => boolean;
}

export type DragSource =
  | { success: true; source: { appPath: string } }
  | { success: false; reason: 'unsupported' | 'not_packaged' | 'app_not_found' };

/** Finds the application bundle that the user drags into the list of permitted applications. */
export function resolveFullDiskAccessDragSource({
  isMac,
  isPackaged,
  executablePath,
  pathExists,
}: Installation): DragSource {
  if (!isMac) return { success: false, reason: 'unsupported' };
  if (!isPackaged) return { success: false, reason: 'not_packaged' };
  const appPath = /^(.*?\.app)\/Contents\//.exec(executablePath)?.[1];
  if (!appPath || !pathExists(appPath)) return { success: false, reason: 'app_not_found' };
  return { success: true, source: { appPath } };
}
