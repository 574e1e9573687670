import { DataImportDomainError } from '#main/lib/data/imports/import-lock.ts';
import { containsEntryDelimiter, deduplicate, joinEntries } from '../store/entry-text.ts';
import { scanMemoryContent } from '../store/threat-scan.ts';

const fenceLine = /^ {0,3}(`{3,}|~{3,})/;
const sectionLine = /^ {0,3}##[ \t]+\S/;

/**
 * Converts a Markdown file to the entries of a memory file: one for each section of the second level, and one for the text
 * before the first. Throws `MEMORY_CONTENT_INVALID` for a text that must not become memory.
 */
export function convertMarkdownToMemoryEntries(text: string): string {
  if (containsEntryDelimiter(text)) throw invalidContent('§');
  assertMemoryContent(text);
  const sections: string[][] = [[]];
  let openingFence: string | undefined;
  for (const line of text.split(/\r\n?|\n/)) {
    const fence = fenceLine.exec(line)?.[1];
    if (openingFence !== undefined) {
      if (isClosingFence(line.trim(), openingFence)) openingFence = undefined;
    } else if (fence !== undefined) openingFence = fence;
    else if (sectionLine.test(line)) sections.push([]);
    sections.at(-1)!.push(line);
  }
  const entries = sections.map((lines) => lines.join('\n').trim()).filter((entry) => entry !== '');
  return joinEntries(deduplicate(entries));
}

/** Throws `MEMORY_CONTENT_INVALID` if the text tries to give orders or has invisible characters. */
export function assertMemoryContent(text: string): void {
  const reason = scanMemoryContent(text);
  if (reason !== null) throw invalidContent(reason);
}

/** A closing fence has nothing but its marks, and at least as many as the opening one. */
function isClosingFence(line: string, opening: string): boolean {
  return line.startsWith(opening) && line === opening.charAt(0).repeat(line.length);
}

function invalidContent(reason: string): DataImportDomainError {
  return new DataImportDomainError({ code: 'MEMORY_CONTENT_INVALID', reason });
}
