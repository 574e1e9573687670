import { cutText } from '#shared/cut-text.ts';

const maxNameLength = 80;
/** Names that Windows keeps for devices. */
const reservedName = /^(?:con|prn|aux|nul|com\d|lpt\d)$/i;

/** Returns the key under which two names count as the same, as on a disk that ignores case. */
export function nameKey(name: string): string {
  return name.normalize('NFC').toLowerCase();
}

/** Returns a name that `isTaken` does not know: the given one, or the same with a number. */
export function freeName(
  name: string,
  isTaken: (name: string) => boolean,
  numbered = (number: number): string => `${name}-${number}`,
): string {
  let candidate = name;
  for (let number = 2; isTaken(candidate); number++) candidate = numbered(number);
  return candidate;
}

/** Returns the name of the folder for a kit that is shown as `displayName`. */
export function toKitName(displayName: string): string {
  return toPlainName(displayName.toLowerCase()) || 'kit';
}

/** Returns a file's name with nothing in it that a link in Markdown would have to escape. */
export function toAssetName(fileName: string): string {
  const [, stem = fileName, extension = ''] = /^(.+?)(\.[a-z\d]{1,10})?$/i.exec(fileName) ?? [];
  return `${toPlainName(stem) || 'file'}${extension.toLowerCase()}`;
}

function toPlainName(text: string): string {
  const plain = text.normalize('NFC').replace(/[^\p{L}\p{M}\p{N}_-]+/gu, '-');
  const name = cutText(plain, maxNameLength).replace(/^-+|-+$/g, '');
  return reservedName.test(name) ? `${name}_` : name;
}
