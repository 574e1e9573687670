/** Splits a command into words, keeping the backslashes of Windows paths. Returns null if it is cut short. */
export function tokenize(command: string): string[] | null {
  const words = [''];
  let quote: string | undefined;
  for (const [piece, escaped] of command.matchAll(/\\([\\\s'"]|$)|[^]/gu)) {
    if (escaped === '') return null;
    if (escaped !== undefined) words[words.length - 1] += escaped;
    else if (piece === quote) quote = undefined;
    else if (!quote && (piece === "'" || piece === '"')) quote = piece;
    else if (!quote && /\s/.test(piece)) words.push('');
    else words[words.length - 1] += piece;
  }
  return quote ? null : words.filter(Boolean);
}

/** Returns the targets of a PowerShell delete command, or null if they cannot be known. */
export function extractPowerShellDeletePaths(tokens: readonly string[]): string[] | null {
  const paths: string[] = [];
  for (let index = 1; index < tokens.length; index++) {
    const token = tokens[index]!;
    if (/^-(?:filter|include|exclude)$/i.test(token)) return null;
    if (/^-(?:literal)?path$/i.test(token)) {
      const target = tokens[++index];
      if (target === undefined) return null;
      paths.push(target);
    } else if (!token.startsWith('-')) paths.push(token);
  }
  return paths.length > 0 ? paths : null;
}
