import { rm, stat } from 'node:fs/promises';
import path from 'node:path';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { CodedError, errorCode } from '#shared/errors.ts';
import {
  DAILY_MEMORY_PATTERN,
  isMemoryFileName,
  KNOWN_BOOTSTRAP_FILES,
} from '#shared/memory/memory-files.ts';
import type { MemoryFileView, MemoryTarget } from '#shared/memory/memory-records.ts';
import { cloudMemory } from '../cloud-memory.ts';
import { saveCustomInstructions } from '../reminders/custom-instructions.ts';
import { DEFAULT_AGENT_NAME, getAwarenessDir } from '../store/awareness-paths.ts';
import { joinEntries, splitEntries } from '../store/entry-text.ts';
import { withFileLock } from '../store/file-lock.ts';
import { AwarenessIdentityContext } from '../store/identity-context.ts';
import { MemoryStore } from '../store/memory-store.ts';
import { getDailyNotePath, listDailyNotes } from '../tools/daily-notes.ts';
import { readAwarenessFile, saveAwarenessFile } from '../store/awareness-files.ts';
import { announceUserEdit, editEntries } from './entry-list.ts';
import { initAwarenessDir } from '../store/seeds.ts';

export interface MemoryDocument {
  name: string;
  content: string;
  /** Identifies this content. Saving over a newer one fails. */
  revision: string;
}

export const maxDocumentBytes = 1024 * 1024;

/** Lists the files that the user can read and edit: persona, instructions, memory, and daily notes, newest first. */
export async function listMemoryDocuments(): Promise<MemoryFileView[]> {
  const daily = await listDailyNotes();
  const names = [...KNOWN_BOOTSTRAP_FILES, ...daily.map((date) => `memory/${date}.md`)];
  const files = await Promise.all(
    names.map(async (name) => {
      try {
        const { size, mtimeMs } = await stat(fileOf(name));
        return [{ name, sizeBytes: size, modifiedAt: mtimeMs }];
      } catch (error) {
        if (errorCode(error) === 'ENOENT') return [];
        throw error;
      }
    }),
  );
  return files.flat();
}

export async function readMemoryDocument(name: string): Promise<MemoryDocument> {
  assertDocumentName(name);
  // The user edits the persona that the next task would begin with, also before the first one.
  if (name === 'SOUL.md') {
    await initAwarenessDir();
    await cloudMemory.projections.get(DEFAULT_AGENT_NAME)?.writer?.refreshPersona();
  }
  const { content } = await readAwarenessFile(name);
  return { name, content, revision: revisionOf(name, content) };
}

/**
 * Saves what the user has edited. Throws `MEMORY_FILE_CHANGED` if the file has changed since it was read, so that
 * nothing that an agent has remembered meanwhile is lost. A daily note that becomes empty is deleted.
 */
export async function saveMemoryDocument({
  name,
  content,
  revision,
}: MemoryDocument): Promise<MemoryDocument> {
  assertDocumentName(name);
  if (Buffer.byteLength(content) > maxDocumentBytes) throw new CodedError('MEMORY_FILE_TOO_LARGE');
  const target = toTarget(name);
  if (target) {
    await editEntries(target, (entries) => {
      assertRevision(name, joinEntries(entries), revision);
      return splitEntries(content);
    });
  } else if (isKeptInCloud(name)) {
    const { content: current } = await readAwarenessFile(name);
    assertRevision(name, current, revision);
    await saveInCloud(name, current, content);
    announceUserEdit(name);
  } else {
    const file = fileOf(name);
    await withFileLock(file, new AwarenessIdentityContext(), async () => {
      assertRevision(name, (await readAwarenessFile(name)).content, revision);
      if (name === 'AGENTS.md') await saveCustomInstructions(content);
      else if (!KNOWN_BOOTSTRAP_FILES.has(name) && content.trim() === '')
        await rm(file, { force: true });
      else await saveAwarenessFile(name, content);
    });
    announceUserEdit(name);
  }
  return readMemoryDocument(name);
}

function isKeptInCloud(name: string): boolean {
  const projection = cloudMemory.projections.get(DEFAULT_AGENT_NAME);
  if (name === 'SOUL.md') return projection?.managesCloudPersona() === true;
  return projection !== undefined && DAILY_MEMORY_PATTERN.test(name);
}

async function saveInCloud(name: string, current: string, content: string): Promise<void> {
  const writer = cloudMemory.projections.get(DEFAULT_AGENT_NAME)?.writer;
  if (!writer) throw new Error('Cloud memory projection is read-only');
  if (name === 'SOUL.md') await writer.writePersona(content);
  else await writer.writeDailyNote(path.basename(name, '.md'), current, content);
}

function assertRevision(name: string, content: string, revision: string): void {
  if (revisionOf(name, content) !== revision) throw new CodedError('MEMORY_FILE_CHANGED');
}

/** Entries count by their text, because the store may write the same entries with other spaces between them. */
function revisionOf(name: string, content: string): string {
  return sha256Hex(toTarget(name) ? joinEntries(splitEntries(content)) : content);
}

function toTarget(name: string): MemoryTarget | undefined {
  if (name === 'USER.md') return 'user';
  return name === 'MEMORY.md' ? 'memory' : undefined;
}

function assertDocumentName(name: string): void {
  if (!isMemoryFileName(name)) throw new CodedError('INVALID_INPUT');
}

function fileOf(name: string): string {
  const target = toTarget(name);
  if (target) return MemoryStore.getInstance().pathFor(target);
  return name.startsWith('memory/')
    ? getDailyNotePath(path.basename(name, '.md'))
    : path.join(getAwarenessDir(), name);
}
