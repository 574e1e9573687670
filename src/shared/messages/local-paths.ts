const absolutePath = /^(?:\/|[A-Za-z]:[\\/]|\\\\[^\\])/;

/** Returns whether the path is absolute on some platform and has no character that could end it early. */
export function isLocalPath(path: string): boolean {
  return absolutePath.test(path) && !/\p{Cc}/u.test(path);
}

/** Returns the file path behind a local-file URL. */
export function getLocalFilePathFromUrl(address: string, windows = false): string {
  const url = new URL(address);
  if (url.protocol !== 'local-file:') throw new Error('Unsupported local file protocol');
  const path = decodeURIComponent(url.pathname);
  if (!windows) {
    if (url.host) throw new Error('Local file host is not supported');
    return path;
  }
  if (url.host) return `\\\\${url.host}${path.replaceAll('/', '\\')}`;
  return path.replace(/^\/(?=[A-Za-z]:\/)/, '');
}
