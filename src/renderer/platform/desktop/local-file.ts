/** Returns the URL from which an image or frame loads a local file. */
export function localFileAddress(path: string, subChatId?: string): string {
  // Names from tools can hold half a surrogate pair, which cannot be encoded.
  const segments = path.toWellFormed().replaceAll('\\', '/').split('/').map(encodeURIComponent);
  // A Windows path begins with a drive letter, or with two slashes if it is on a server.
  const lead = segments[0] === '' ? '' : '/';
  // A file outside the user's workspace is served only for the conversation that it belongs to.
  const query = subChatId ? `?subChatId=${encodeURIComponent(subChatId)}` : '';
  const address = `local-file://${lead}${segments.join('/')}${query}`;
  return window.shell?.toPageAddress(address) ?? address;
}

/** Returns the path of a picked, dropped or pasted file, or undefined if it is not on disk. */
export async function pathOfFile(file: File): Promise<string | undefined> {
  return (await window.shell?.pathOf(file)) ?? undefined;
}
