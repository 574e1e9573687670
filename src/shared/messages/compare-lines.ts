import { structuredPatch } from 'diff';

function prefixLines(sign: string, text: string): string[] {
  return text.split('\n').map((line) => sign + line);
}

/** Returns the lines that differ and three around them, each behind "+", "-" or a space. */
export function compareLines(before: string, after: string): string[] {
  const patch = structuredPatch('', '', before, after, '', '', { context: 3, timeout: 500 });
  // Texts that differ too much to compare in time are shown as a complete replacement.
  if (!patch) return [...prefixLines('-', before), ...prefixLines('+', after)];
  return patch.hunks.flatMap((hunk, index) => [
    ...(index > 0 ? [' ⋯'] : []),
    // The "No newline at end of file" marker is dropped, because every excerpt would have it.
    ...hunk.lines.filter((line) => !line.startsWith('\\')),
  ]);
}
