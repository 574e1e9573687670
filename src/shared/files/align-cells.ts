const maxColumn = 300;

/** A part of a line without a wide gap, and where it begins and ends on the page. */
export interface TextPiece {
  text: string;
  left: number;
  right: number;
}

/**
 * Returns the lines of a page, in which the cells of a table stand below each other. Without its place, nobody could tell to
 * which column a cell belongs if others in its row are empty.
 */
export function alignCells(lines: readonly TextPiece[][]): string {
  const cells = lines.filter((line) => line.length > 1).flat();
  const sum = (measure: (cell: TextPiece) => number) =>
    cells.reduce((total, cell) => total + measure(cell), 0);
  const characterWidth = sum(({ left, right }) => right - left) / sum(({ text }) => text.length);
  const margin = cells.reduce((least, { left }) => Math.min(least, left), Infinity);
  const alignLine = (line: TextPiece[]) =>
    line.reduce((shown, { text, left }) => {
      const column = Math.round((left - margin) / characterWidth) || 0;
      return (
        shown.padEnd(Math.max(Math.min(column, maxColumn), shown ? shown.length + 2 : 0)) + text
      );
    }, '');
  return lines
    .map((line) => (line.length > 1 ? alignLine(line) : (line[0]?.text ?? '')))
    .join('\n');
}
