const absolutePath = /^(?:\/|[A-Za-z]:[\\/]|\\\\[^\\])/;

/** Absolute on any platform, and nothing in it that could end a path early. */
export function isLocalPath(path: string): boolean {
  return absolutePath.test(path) && !/\p{Cc}/u.test(path);
}

/** The file behind an address under which pages load files of this computer. */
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
