/** An encoded word has at most 75 characters, which leaves room for 45 bytes. */
const maxEncodedBytes = 45;
/** Mail servers may refuse a longer line. */
const maxLineLength = 900;

const isAscii = (text: string): boolean => /^[\x20-\x7e\t]*$/.test(text);

/** Returns the text for a mail header. Text that is not ASCII is encoded, so that every program can read it. */
export function encodeHeaderText(text: string): string {
  if (isAscii(text)) return text;
  const words = [''];
  for (const character of text) {
    const longer = words.at(-1) + character;
    if (Buffer.byteLength(longer) > maxEncodedBytes) words.push(character);
    else words[words.length - 1] = longer;
  }
  return words.map((word) => `=?UTF-8?B?${Buffer.from(word).toString('base64')}?=`).join('\r\n ');
}

/** Encodes the names in a list such as `Zoë <zoe@example.com>, bob@example.com`. Addresses stay as they are. */
export function encodeAddresses(list: string): string {
  if (isAscii(list) && list.length < maxLineLength) return list;
  const addresses = splitAddresses(list).map(encodeAddress);
  const line = addresses.join(', ');
  return line.length < maxLineLength ? line : addresses.join(',\r\n ');
}

function encodeAddress(address: string): string {
  const start = address.lastIndexOf('<');
  const name = address.slice(0, Math.max(start, 0)).trim();
  if (isAscii(name) || !address.endsWith('>')) return address;
  const unquoted = name.replace(/^"(.*)"$/su, '$1').replaceAll(/\\(.)/gsu, '$1');
  return `${encodeHeaderText(unquoted)} ${address.slice(start)}`;
}

/** Splits a list of recipients at the commas that are not part of a quoted name. */
export function splitAddresses(list: string): string[] {
  // A missing quote at the end would have the rest searched again from each quote in it.
  const addresses = list.match(/(?:"(?:\\.|[^"\\])*"?|[^,"])+/gsu) ?? [];
  return addresses.map((address) => address.trim()).filter(Boolean);
}

/** Returns a header's text with its encoded words decoded. */
export function decodeHeaderText(text: string): string {
  const word = /=\?([^?]+)\?([bq])\?([^?]*)\?=/gi;
  // White space between two encoded words is not part of the text.
  return text
    .replaceAll(/(\?=)\s+(?==\?)/g, '$1')
    .replaceAll(word, (original, charset: string, encoding: string, data: string) => {
      const bytes =
        encoding.toLowerCase() === 'b' ? Buffer.from(data, 'base64') : decodeQuotedText(data);
      return decodeText(bytes, charset) ?? original;
    });
}

/** Decodes a list of recipients. A name with a comma stays one name. */
export function decodeAddresses(list: string): string {
  const words = /=\?[^?]+\?[bq]\?[^?]*\?=(?:\s+=\?[^?]+\?[bq]\?[^?]*\?=)*/gi;
  return list.replaceAll(words, (encoded) => {
    const name = decodeHeaderText(encoded);
    return /[,;:<>@()"\\]/.test(name) ? `"${name.replaceAll(/["\\]/g, String.raw`\$&`)}"` : name;
  });
}

function decodeQuotedText(data: string): Buffer {
  const escaped = data.replaceAll('_', ' ');
  const binary = escaped.replaceAll(/=([\da-f]{2})/gi, (_match, code: string) =>
    String.fromCodePoint(Number.parseInt(code, 16)),
  );
  return Buffer.from(binary, 'latin1');
}

/** Decodes a text. Returns undefined if the character set is unknown. */
export function decodeText(bytes: Uint8Array, charset: string): string | undefined {
  try {
    return new TextDecoder(charset).decode(bytes);
  } catch {
    return undefined;
  }
}
