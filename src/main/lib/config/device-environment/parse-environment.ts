/**
 * Reads lines of the form KEY=value. A blank and "#" begin a comment, except inside quotes; the last line
 * with a key wins. There are no escapes and no references to other keys.
 */
export function parseEnvContent(content: string): Record<string, string> {
  const values: Record<string, string> = {};
  for (const line of content.split('\n')) {
    const [, key, text] = /^\s*([^#\s=](?:[^=]*[^=\s])?)\s*=(.*)$/s.exec(line) ?? [];
    if (key && text !== undefined) values[key] = parseValue(text.trim());
  }
  return values;
}

function parseValue(text: string): string {
  const quoted = /^(["'])(?:(.*)\1)?$/s.exec(text);
  if (quoted) return quoted[2] ?? '';
  return /^["']/.test(text) ? text : text.replace(/\s#.*$/s, '').trimEnd();
}
