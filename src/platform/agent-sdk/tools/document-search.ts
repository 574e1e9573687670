import path from 'node:path';
import type { DocumentText, DocumentTexts } from '#platform/reader-process/document-texts.ts';
import { BoundedText } from './bounded-text.ts';
import { runProcess } from './shell-command.ts';
import type { ToolCall } from './tool.ts';

const maxNamed = 10;
/** Windows accepts a command line of 32,000 characters, and the other systems at least eight times as much. */
const maxNames = process.platform === 'win32' ? 600 : 4800;

/**
 * Runs ripgrep over the text of documents, and returns what it finds, up to about `limit` lines. `notes` names the ones that
 * were not searched, and why.
 */
export async function searchDocuments(
  options: readonly string[],
  { documents, limit }: { documents: readonly string[]; limit: number },
  texts: DocumentTexts,
  { signal }: ToolCall,
): Promise<{ found: string; notes: string }> {
  const scanned = await texts.prepare(documents, { signal, isForSearch: true });
  // With "--crlf", ripgrep ends the names in that way too.
  const names = await runOver(scanned, [...options, '--files-with-matches'], signal);
  const found = new Set(names.split(/\r?\n/));
  const matches = documents.filter((document) => found.has(document));
  const notes = describeFailures(scanned);
  if (matches.length === 0 || options.includes('--files-with-matches'))
    return { found: matches.join('\n'), notes };
  // The lines and their numbers must be those that Read shows, which takes long. Each document has at least one.
  const whole = await texts.prepare(matches.slice(0, limit), { signal });
  const rest = matches.length - whole.length;
  const more = rest > 0 ? `\n[Documents that match as well: ${rest}]` : '';
  return { found: await runOver(whole, options, signal), notes: more + notes };
}

async function runOver(
  texts: readonly DocumentText[],
  options: readonly string[],
  signal: AbortSignal,
): Promise<string> {
  const names = new Map<string, string>();
  for (const { document, textFile } of texts) if (textFile) names.set(textFile, document);
  const all = Array.from(names.keys());
  const cwd = path.dirname(all[0] ?? '');
  const { rgPath } = await import('@vscode/ripgrep');
  const output = new BoundedText();
  for (let start = 0; start < all.length; start += maxNames) {
    const some = all.slice(start, start + maxNames).map((file) => path.basename(file));
    await runProcess(rgPath, ['--no-config', ...options, '--', ...some], {
      cwd,
      signal,
      onOutput: (text) => output.add(text),
    });
  }
  signal.throwIfAborted();
  const toDocument = (name: string): string => names.get(path.join(cwd, name)) ?? name;
  return String(output)
    .trimEnd()
    .replaceAll(/^[\da-f]{8}[\da-z-]+\.txt/gm, toDocument);
}

function describeFailures(texts: readonly DocumentText[]): string {
  const byFailure = new Map<string, string[]>();
  for (const { document, failure } of texts) {
    if (failure) byFailure.set(failure, [...(byFailure.get(failure) ?? []), document]);
  }
  const notes = Array.from(byFailure, ([failure, names]) => {
    const more = names.length > maxNamed ? ` and ${names.length - maxNamed} more` : '';
    return `\n[Not searched (${failure}): ${names.slice(0, maxNamed).join(', ')}${more}]`;
  });
  return notes.join('');
}
