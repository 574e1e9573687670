/** Matches a trimmed line of at least two cells. */
const separatorRow = /^\|?\s*:?-+:?(?:\s*\|\s*:?-+:?)+\s*\|?$/;

/** Puts a blank line before each table that directly follows text, because the cards show it as text otherwise. */
export function ensureTableBlankLines(markdown: string): string {
  const lines = markdown.split('\n');
  return lines
    .flatMap((line, index) => {
      const before = lines[index - 1];
      const startsTable = line.includes('|') && separatorRow.test((lines[index + 1] ?? '').trim());
      const followsText = before !== undefined && before.trim() !== '' && !before.includes('|');
      return startsTable && followsText ? ['', line] : [line];
    })
    .join('\n');
}
