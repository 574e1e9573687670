import { CodedError } from '#shared/errors.ts';

/** The largest skill that may be shared, as a zip archive. */
export const MAX_ZIP_BYTES = 50 * 1024 * 1024;

const maxTextLength = Math.ceil((MAX_ZIP_BYTES * 4) / 3) + 4;

/** Returns the bytes of a package that a page has sent as text. The padding may be missing. */
export function decodeBase64Package(text: string): Buffer {
  const isValid =
    text !== '' &&
    text.length <= maxTextLength &&
    text.length % 4 !== 1 &&
    /^[A-Za-z\d+/]*={0,2}$/.test(text);
  if (!isValid) throw new CodedError('SKILL_PACKAGE_INVALID_BASE64');
  const bytes = Buffer.from(text.padEnd(Math.ceil(text.length / 4) * 4, '='), 'base64');
  if (bytes.length > 0 && bytes.length <= MAX_ZIP_BYTES) return bytes;
  throw new CodedError('SKILL_PACKAGE_LIMIT_EXCEEDED');
}
