/** Matches the mark of each picture whose address is neither a file nor the platform's own name for one. */
const remoteImageMark =
  /!(?=\[)(?!\[[^[\]\n]*\]\(\s*(?!\s)(?:<?file:|<?[a-z]:[\\/]|(?!<?\s*[\\/]{2})(?:(?!!\[)[^:&\n])*?\)))/gi;

/**
 * Turns pictures from the web into links, because a chat app would load them at once, and so tell their server whatever the
 * agent has put into the address.
 */
export function linkRemotePictures(markdown: string): string {
  return markdown.replaceAll(remoteImageMark, '');
}
