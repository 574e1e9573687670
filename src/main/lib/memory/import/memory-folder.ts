import { lstat, readdir } from 'node:fs/promises';
import path from 'node:path';
import { DataImportDomainError } from '#main/lib/data/imports/import-lock.ts';
import { ContainedReadError, readRegularFile } from '#main/lib/system/contained-files.ts';
import { DAILY_MEMORY_PATTERN } from '#shared/memory/memory-files.ts';
import { isEmptyExternalTemplate } from '../awareness-files/external-template.ts';
import { maxDocumentBytes } from '../awareness-files/memory-documents.ts';
import { deduplicate, joinEntries, splitEntries } from '../store/entry-text.ts';
import { MemoryStore } from '../store/memory-store.ts';
import { assertMemoryContent, convertMarkdownToMemoryEntries } from './markdown-entries.ts';

/** A folder in which another program's agent works, and keeps what it remembers. */
export interface MemoryFolder {
  root: string;
  /** Leads paths in the texts to where the files will be. */
  rewrite?: (text: string) => string;
  /** True if `MEMORY.md` and `USER.md` have the form of ours, and are not Markdown. */
  hasEntries?: boolean;
  /** True if the persona and the instructions come along. */
  hasPersona?: boolean;
}

/** A memory file here, and the files of the folder that fill it. */
export interface MemoryImportItem {
  fileName: string;
  files: readonly string[];
}

const datedName = /^\d{4}-\d{2}-\d{2}/;
const personaFiles = ['SOUL.md', 'AGENTS.md'];

/** Lists what can be imported. Notes without a date become part of `MEMORY.md`. */
export async function listMemoryItems({
  root,
  hasPersona = false,
}: MemoryFolder): Promise<MemoryImportItem[]> {
  const longTerm = (await isImportable(path.join(root, 'MEMORY.md'))) ? ['MEMORY.md'] : [];
  const daily: MemoryImportItem[] = [];
  const directory = path.join(root, 'memory');
  const isDirectory = await lstat(directory).then(
    (found) => found.isDirectory(),
    () => false,
  );
  const notes = isDirectory ? await readdir(directory, { withFileTypes: true }) : [];
  const names = notes.filter((note) => note.isFile() && note.name.endsWith('.md'));
  for (const name of names.map((note) => note.name).toSorted()) {
    const fileName = `memory/${name}`;
    if (name.startsWith('.') || !(await isImportable(path.join(directory, name)))) continue;
    if (DAILY_MEMORY_PATTERN.test(fileName))
      daily.push({ fileName, files: [path.join(root, fileName)] });
    else if (!datedName.test(name)) longTerm.push(fileName);
  }
  const single: MemoryImportItem[] = [];
  for (const fileName of ['USER.md', ...(hasPersona ? personaFiles : [])]) {
    const file = path.join(root, fileName);
    if (await isImportable(file)) single.push({ fileName, files: [file] });
  }
  const files = longTerm.map((file) => path.join(root, file));
  return [...(files.length > 0 ? [{ fileName: 'MEMORY.md', files }] : []), ...single, ...daily];
}

/** Returns the content for a memory file. Throws a `DataImportDomainError` if it must not or cannot become one. */
export async function readMemoryItem(
  { fileName, files }: MemoryImportItem,
  { rewrite = (text) => text, hasEntries = false }: MemoryFolder,
): Promise<string> {
  const isProfile = fileName === 'USER.md';
  if (!isProfile && fileName !== 'MEMORY.md') {
    const text = rewrite(await readSource(files[0]!, maxDocumentBytes));
    assertMemoryContent(text);
    return text;
  }
  const limitBytes = MemoryStore.getInstance().getByteLimit(isProfile ? 'user' : 'memory');
  const entries: string[] = [];
  for (const file of files) {
    const text = rewrite(await readSource(file, limitBytes));
    const isOwnForm = hasEntries && path.basename(file) === fileName;
    entries.push(isOwnForm ? readOwnEntries(text) : convertMarkdownToMemoryEntries(text));
  }
  const content = joinEntries(entries.filter((entry) => entry !== ''));
  if (Buffer.byteLength(content) > limitBytes) throw sizeLimit(limitBytes);
  return content;
}

function readOwnEntries(text: string): string {
  assertMemoryContent(text);
  return joinEntries(deduplicate(splitEntries(text)));
}

/** A file without content, or with the profile that another program begins with, has nothing to remember. */
async function isImportable(file: string): Promise<boolean> {
  try {
    const text = (await readRegularFile(file, maxDocumentBytes)).toString('utf8');
    return text.trim() !== '' && !isEmptyExternalTemplate(text);
  } catch (error) {
    // The user learns about it when the folder is imported.
    return error instanceof ContainedReadError && error.code === 'too_large';
  }
}

async function readSource(file: string, limitBytes: number): Promise<string> {
  try {
    return (await readRegularFile(file, limitBytes)).toString('utf8');
  } catch (error) {
    if (error instanceof ContainedReadError && error.code === 'too_large')
      throw sizeLimit(limitBytes);
    throw new DataImportDomainError({ code: 'MEMORY_WORKSPACE_CHANGED' }, error);
  }
}

function sizeLimit(limitBytes: number): DataImportDomainError {
  return new DataImportDomainError({ code: 'MEMORY_SIZE_LIMIT', limitBytes });
}
