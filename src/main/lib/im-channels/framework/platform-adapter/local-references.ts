import { homedir } from 'node:os';
import path from 'node:path';
import { fromFileUri } from '#main/lib/system/file-uri.ts';

/** Matches a Markdown link or image: its mark, its label and its address. No path is longer than the limit. */
const reference =
  /(!?)\[([^[\]\n]*)\]\(((?:(?!\]\()(?:\\.|[^()\\\n]|\([^()\n]{0,500}\))){1,2000})\)/g;
/** Matches a reference at the end whose address is not complete yet. */
const openReference = /!?\[([^[\]\n]*)\]\((?:\/|file:|[a-z]:\\)(?:(?!\]\()[^)\n])*$/i;
/** Matches a path at the end that is the beginning of a label. */
const openLabel = /!?\[`?(?:\/|file:|[a-z]:\\)(?:(?!\[`?(?:\/|file:|[a-z]:\\))[^\]\n])*$/i;
/** No open reference is longer. */
const maxOpenLength = 5000;

/** Matches an address that has neither a protocol nor a root, and is no platform's name for an uploaded file. */
const relativeAddress = /^(?![a-z][a-z\d+.-]*:|[/\\#?@])/i;

/**
 * Replaces links and images that lead to this computer by their labels, because nobody can open them elsewhere, and
 * returns the files of the images. Their paths can be relative to the task's folder.
 */
export function detachLocalFiles(markdown: string): { text: string; images: string[] } {
  const images: string[] = [];
  const complete = markdown.replaceAll(
    reference,
    (written, mark: string, label: string, address: string) => {
      const file = mark ? toImagePath(address) : toLocalPath(address);
      if (file === undefined) return written;
      if (mark) images.push(file);
      return withoutFolder(label) || path.basename(file);
    },
  );
  const end = complete
    .slice(-maxOpenLength)
    .replace(openReference, (_written, label: string) => withoutFolder(label))
    .replace(openLabel, '');
  return { text: complete.slice(0, -maxOpenLength) + end, images };
}

/** Agents often use the path itself as the label. */
function withoutFolder(label: string): string {
  const file = toLocalPath(label.replaceAll('`', ''));
  return file === undefined ? label : path.basename(file);
}

/** Returns the path of an image on this computer. It can be relative to the task's folder. */
export function toImagePath(address: string): string | undefined {
  const written = unwrap(address);
  return toLocalPath(address) ?? (relativeAddress.test(written) ? written : undefined);
}

/** Returns the path that a Markdown address names, or undefined if it leads elsewhere. */
export function toLocalPath(address: string): string | undefined {
  const written = unwrap(address);
  const file = fromFileUri(written).replace(/^~(?=[/\\])/, () => homedir());
  // A web address can leave out its protocol.
  return path.isAbsolute(file) && !written.startsWith('//') ? file : undefined;
}

function unwrap(address: string): string {
  return address
    .trim()
    .replace(/^<(.*)>$/, '$1')
    .replaceAll('\\ ', ' ');
}
