/** The address under which a page loads a file of this computer, in an image or a frame. */
export function localFileAddress(path: string): string {
  const segments = path.replaceAll('\\', '/').split('/').map(encodeURIComponent);
  const address = `local-file://${path.startsWith('/') ? '' : '/'}${segments.join('/')}`;
  return window.shell?.toPageAddress(address) ?? address;
}

/** Where a chosen, dropped or pasted file lies; undefined when it has no place on this computer. */
export async function pathOfFile(file: File): Promise<string | undefined> {
  return (await window.shell?.pathOf(file)) ?? undefined;
}
