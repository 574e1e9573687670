/** The synchronous request with which a page asks, once per document, whether it gets `desktopApi`. */
export const DESKTOP_API_ACCESS_CHANNEL = 'desktop-api:access';

/**
 * Returns the identity of one of the application's own documents, or undefined for any other address.
 * The shell addresses those documents by their path alone. The query and the fragment do not count.
 */
export function getDesktopApiDocumentIdentity(address: string): string | undefined {
  return /^((?:\/[\w-]+)+\.html)(?:[?#]|$)/.exec(address)?.[1];
}
