import { structuredPatch } from 'diff';

/** A comparison holds up everything else, so it is given up soon. */
const maxComparedLength = 512 * 1024;
/** The last line of an excerpt equals the same line further up in the other text, which ends with a line break. */
const options = { context: 3, timeout: 100, ignoreNewlineAtEof: true };

function prefixLines(sign: string, text: string): string[] {
  return text.split('\n').map((line) => sign + line);
}

/** Returns the lines that differ and three around them, each behind "+", "-" or a space. */
export function compareLines(before: string, after: string): string[] {
  const patch =
    before.length + after.length > maxComparedLength
      ? undefined
      : structuredPatch('', '', before, after, '', '', options);
  // Texts that differ too much to compare in time are shown as a complete replacement.
  if (!patch) return [...prefixLines('-', before), ...prefixLines('+', after)];
  return patch.hunks.flatMap((hunk, index) => [
    ...(index > 0 ? [' ⋯'] : []),
    // The "No newline at end of file" marker is dropped, because every excerpt would have it.
    ...hunk.lines.filter((line) => !line.startsWith('\\')),
  ]);
}
