import { unzipSync } from 'fflate';
import { megabyte } from '../common/files.ts';
import { InputError } from '../common/input-error.ts';

const maxUnpackedBytes = 400 * megabyte;
const maxEntries = 20_000;
const compoundFileSignature = 'd0cf11e0';

/**
 * Unpacks an Office file, or the parts of it that are wanted, into memory. Throws if it is encrypted, damaged or would
 * unpack to a huge size.
 */
export function unpack(
  content: Buffer,
  name: string,
  isWanted = (part: string) => !part.endsWith('/'),
): Map<string, Uint8Array> {
  if (content.toString('hex', 0, 4) === compoundFileSignature) {
    throw new InputError(
      content.includes('EncryptedPackage', 0, 'utf16le')
        ? `${name} is encrypted. Ask the user for a copy without a password.`
        : `${name} has the old binary Office format. Convert it with "soffice --headless --convert-to", or ask the user for a copy in the current format.`,
    );
  }
  try {
    assertBounded(content, name);
    const entries = unzipSync(content, { filter: (entry) => isWanted(entry.name) });
    return new Map(Object.entries(entries));
  } catch (error) {
    if (error instanceof InputError) throw error;
    throw new InputError(
      `${name} is damaged or is not an Office file. Ask the user for another copy.`,
    );
  }
}

/** Checks the declared sizes. An entry that lies about its size is cut off at that size when it is unpacked. */
function assertBounded(content: Buffer, name: string): void {
  let bytes = 0;
  let entries = 0;
  unzipSync(content, {
    filter({ size, originalSize }) {
      bytes += Math.max(size, originalSize);
      if (bytes <= maxUnpackedBytes && ++entries <= maxEntries) return false;
      throw new InputError(
        `${name} was not opened: it would unpack to more than ${maxUnpackedBytes / megabyte} MB or ${maxEntries} files, and may be a zip bomb.`,
      );
    },
  });
}
