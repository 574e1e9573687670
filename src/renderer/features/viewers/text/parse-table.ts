/** A semicolon wins a tie, because such files use commas in their numbers. */
const separators = [';', '\t', ',', '|'];
/** More than anybody reads in a cell. The browser crashes when it lays out a very long text in one line. */
const maxCellLength = 1000;

/** Parses delimited text into rows of cells, detecting the separator. Empty lines are skipped, and long cells are cut. */
export function parseTable(text: string): string[][] {
  // Spreadsheet programs name the separator in a first line such as "sep=;".
  const [directive = '', named] = /^sep=([;\t,|])\r?\n/.exec(text) ?? [];
  const body = text.slice(directive.length);
  const separator = named ?? detectSeparator(body);
  // A quoted cell can contain separators, line breaks and doubled quotes.
  const cells = new RegExp(
    String.raw`(?:"([^"]*(?:""[^"]*)*)"|([^${separator}\r\n]*))([${separator}]|\r\n?|\n|$)`,
    'g',
  );
  const rows: string[][] = [];
  let row: string[] = [];
  for (const [, quoted, plain = '', end] of body.matchAll(cells)) {
    const cell = quoted === undefined ? plain : quoted.replaceAll('""', '"');
    row.push(cell.slice(0, maxCellLength));
    if (end === separator) continue;
    if (row.length > 1 || row[0]) rows.push(row);
    if (!end) break;
    row = [];
  }
  return rows;
}

/** Returns the separator that occurs in most of the first lines, outside of quotes. */
function detectSeparator(text: string): string {
  const lines = text
    .slice(0, 20_000)
    .replaceAll(/"[^"]*"/g, '')
    .split(/[\r\n]+/, 20);
  const countLines = (separator: string): number =>
    lines.filter((line) => line.includes(separator)).length;
  return separators.toSorted((a, b) => countLines(b) - countLines(a))[0]!;
}
