const alphabet = 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/';
const dataPattern = /^[A-Za-z0-9+/]+$/;

/** Returns the decoded length of a text, or undefined if it is not canonical base64. */
export function canonicalBase64ByteLength(text: string): number | undefined {
  if (text === '' || text.length % 4 !== 0) return undefined;
  const padding = text.endsWith('==') ? 2 : text.endsWith('=') ? 1 : 0;
  const data = text.slice(0, text.length - padding);
  if (!dataPattern.test(data)) return undefined;
  // The bits that the padding leaves over must be zero, or two texts would decode to the same bytes.
  const unusedBits = [0, 0b11, 0b1111][padding]!;
  if ((alphabet.indexOf(data.at(-1)!) & unusedBits) !== 0) return undefined;
  return (text.length / 4) * 3 - padding;
}
