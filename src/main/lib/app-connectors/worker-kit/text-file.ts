/** Returns the text of a file. Older Chinese programs still write GB 18030. */
export function decodeTextFile(content: Uint8Array): string {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(content);
  } catch {
    const isUtf16 = content[0] === 0xff && content[1] === 0xfe;
    return new TextDecoder(isUtf16 ? 'utf-16le' : 'gb18030').decode(content);
  }
}
