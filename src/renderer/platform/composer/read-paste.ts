import { fileNameOf } from '#shared/files/file-name.ts';
import { isLongText } from './message-parts.ts';

/** Returns what a paste attaches to the message. Without anything, the text is pasted as usual. */
export function readPaste(
  clipboard: DataTransfer,
): { files: readonly File[] } | { text: string } | undefined {
  const files = [...clipboard.files];
  const text = clipboard.getData('text/plain');
  if (files.length > 0 && (!text || namesFiles(text, files))) return { files };
  return isLongText(text) ? { text } : undefined;
}

/** Returns whether a pasted text only names the pasted files, as the file managers of macOS and Linux add it. */
function namesFiles(text: string, files: readonly File[]): boolean {
  const names = text
    .trim()
    .split(/[\r\n]+/)
    .map((line) => fileNameOf(line).normalize());
  return (
    names.length === files.length && files.every(({ name }) => names.includes(name.normalize()))
  );
}
