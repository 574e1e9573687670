const entrySign = '§';

/** Separates the entries of a memory file: a line that holds only the section sign. */
export const ENTRY_DELIMITER = `\n${entrySign}\n`;

/** A number belongs to the text: "3. Oktober" is a date, and "> 500 €" a limit. */
const lineMarkers = /^\s*(?:(?:[-+*]|#{1,6}|>)\s+(?![\s\d]))+/u;
/** Starts only at the first mark of a row, because trying each one would take very long. */
const finalMarks = /(?<![。．.!！?？;；:：,，])[。．.!！?？;；:：,，]+$/u;
const emphasis = ['**', '__', '`', '*', '_'];

/** Returns the entries of a memory file, also of one that was edited by hand. */
export function splitEntries(text: string): string[] {
  return text
    .replace(/^\uFEFF/, '')
    .split(/\r\n|\r|\n/)
    .reduce<string[][]>(
      (entries, line) => {
        if (line.trim() === entrySign) entries.push([]);
        else entries.at(-1)!.push(line);
        return entries;
      },
      [[]],
    )
    .map((lines) => lines.join('\n').trim())
    .filter((entry) => entry !== '');
}

export function joinEntries(entries: readonly string[]): string {
  return entries.join(ENTRY_DELIMITER);
}

/** Returns whether the text would be read back as several entries. */
export function containsEntryDelimiter(text: string): boolean {
  return text.split(/\r\n|\r|\n/).some((line) => line.trim() === entrySign);
}

/** Returns the form in which two entries are compared. It ignores case, bullets and emphasis. */
export function normalizeMemoryEntryForDedup(text: string): string {
  let result = text
    .normalize('NFKC')
    .replaceAll(/\r\n?/g, '\n')
    .trim()
    .split('\n')
    .map((line) => line.replace(lineMarkers, ''))
    .join('\n')
    .trim();
  for (;;) {
    const marker = emphasis.find(
      (each) => result.length > each.length * 2 && result.startsWith(each) && result.endsWith(each),
    );
    if (!marker) break;
    result = result.slice(marker.length, -marker.length).trim();
  }
  return result.replaceAll(/\s+/gu, ' ').replace(finalMarks, '').trim().toLocaleLowerCase('en-US');
}

/** Keeps the first of the entries that say the same. */
export function deduplicate(entries: readonly string[]): string[] {
  const byForm = new Map<string, string>();
  for (const entry of entries) {
    const form = normalizeMemoryEntryForDedup(entry);
    if (!byForm.has(form)) byForm.set(form, entry);
  }
  return [...byForm.values()];
}
