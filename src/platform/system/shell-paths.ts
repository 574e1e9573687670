/** Converts a host path to the form that bash expects: "C:\a" becomes "/c/a" on Windows. */
export function toShellPath(hostPath: string, platform: NodeJS.Platform): string {
  if (platform !== 'win32') return hostPath;
  return hostPath
    .replace(/^([a-z]):/i, (_match, drive: string) => `/${drive.toLowerCase()}`)
    .replaceAll('\\', '/');
}

/** Converts a path that bash on Windows uses to its Windows form. */
export function toWindowsPath(shellPath: string): string {
  return shellPath
    .replace(
      /^\/(?:cygdrive\/)?([a-z])(?:\/|$)/i,
      (_match, drive: string) => `${drive.toUpperCase()}:/`,
    )
    .replaceAll('/', '\\');
}
