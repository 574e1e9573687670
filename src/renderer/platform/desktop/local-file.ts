/** The address under which a page loads a file of this computer, in an image or a frame. */
export function localFileAddress(path: string, subChatId?: string): string {
  const segments = path.replaceAll('\\', '/').split('/').map(encodeURIComponent);
  // A file outside the user's workspace is served only for the conversation that it belongs to.
  const query = subChatId ? `?subChatId=${encodeURIComponent(subChatId)}` : '';
  const address = `local-file://${path.startsWith('/') ? '' : '/'}${segments.join('/')}${query}`;
  return window.shell?.toPageAddress(address) ?? address;
}

/** Where a chosen, dropped or pasted file lies; undefined when it has no place on this computer. */
export async function pathOfFile(file: File): Promise<string | undefined> {
  return (await window.shell?.pathOf(file)) ?? undefined;
}
