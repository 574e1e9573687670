import { Archive } from '#platform/reader-process/archive.ts';
import { decodeText } from '#shared/decode-text.ts';
import { CodedError } from '#shared/errors.ts';

/** As much as somebody reads here. The whole package can be opened in another program. */
const maxShownBytes = 512 * 1024;

interface PackagedText {
  /** Null for a file that holds no text. */
  text: string | null;
  isCut: boolean;
}

/** Lists what a diagnostic package contains. */
export async function listPackagedFiles(
  zipPath: string,
): Promise<{ name: string; size: number }[]> {
  const { entries } = await Archive.open(zipPath);
  return entries.map(({ name, size }) => ({ name, size }));
}

/** Returns the beginning of a packaged file. */
export async function readPackagedText(zipPath: string, name: string): Promise<PackagedText> {
  const archive = await Archive.open(zipPath);
  const entry = archive.entries.find((one) => one.name === name);
  if (!entry) throw new CodedError('FEEDBACK_PACKAGE_FILE_MISSING');
  const bytes = await archive.read(entry, maxShownBytes);
  const isCut = entry.size > maxShownBytes;
  return { text: bytes.includes(0) ? null : await decodeText(bytes, { isCut }), isCut };
}
