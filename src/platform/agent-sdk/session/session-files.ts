import { existsSync } from 'node:fs';
import { readdir, readFile, rm, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { errorCode } from '#shared/errors.ts';
import { toolOutputDirectory } from './output-store.ts';
import { type TranscriptEntry, readTranscript } from './transcript-format.ts';
import { mainSessionTranscriptPath } from './transcript-paths.ts';

interface SessionPlace {
  /** The working directory of the session. */
  dir: string;
}

/**
 * Reads a session's whole conversation, including compacted messages. The session need not be open. Without a
 * working directory, all projects are searched.
 */
export async function readSession(
  sessionId: string,
  place?: SessionPlace,
): Promise<TranscriptEntry[]> {
  const file = place
    ? mainSessionTranscriptPath(place.dir, sessionId)
    : await findTranscript(sessionId);
  try {
    return await readTranscript(await readFile(file, 'utf8'));
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') throw error;
    throw new Error(`Session ${sessionId} not found`, { cause: error });
  }
}

async function findTranscript(sessionId: string): Promise<string> {
  const somewhere = mainSessionTranscriptPath('/', sessionId);
  const projects = path.dirname(path.dirname(somewhere));
  const directories = await readdir(projects).catch(() => []);
  const name = path.basename(somewhere);
  const files = directories.map((directory) => path.join(projects, directory, name));
  return files.find((file) => existsSync(file)) ?? somewhere;
}

/** Copies a conversation up to one of its messages, so that a new session can continue from there. */
export async function forkSession(
  sessionId: string,
  {
    dir,
    newSessionId,
    lastMessageId,
    copiedFolder,
  }: SessionPlace & {
    newSessionId: string;
    /** The last message to copy. By default the whole conversation is copied. */
    lastMessageId?: string;
    /** A folder of the old session whose copy the new one uses. The user's messages are made to name the copy. */
    copiedFolder?: { from: string; to: string };
  },
): Promise<void> {
  const entries = await readSession(sessionId, { dir });
  const last = lastMessageId
    ? entries.findIndex((entry) => entry.uuid === lastMessageId)
    : entries.length - 1;
  if (last === -1 && lastMessageId) throw new Error(`Message ${lastMessageId} not found`);
  const { from, to } = copiedFolder ?? { from: '', to: '' };
  const lines = entries.slice(0, last + 1).map((entry) => {
    const line = `${JSON.stringify({ ...entry, sessionId: newSessionId })}\n`;
    // Answers stay as they are, because servers verify the signature of their thinking.
    if (entry.type !== 'user' || from === '') return line;
    return line.replaceAll(toJsonText(from), toJsonText(to));
  });
  const file = mainSessionTranscriptPath(dir, newSessionId);
  await writeFile(file, lines.join(''), { mode: 0o600, flag: 'wx' });
}

/** Returns the text as it stands inside of a JSON string. */
function toJsonText(text: string): string {
  return JSON.stringify(text).slice(1, -1);
}

export async function deleteSession(
  sessionId: string,
  { dir, temporaryDirectory }: SessionPlace & { temporaryDirectory: string },
): Promise<void> {
  await rm(mainSessionTranscriptPath(dir, sessionId), { force: true });
  const outputs = toolOutputDirectory(temporaryDirectory, dir, sessionId);
  await rm(outputs, { recursive: true, force: true });
}
