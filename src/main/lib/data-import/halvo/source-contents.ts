import { pathExists } from '#main/lib/system/path-exists.ts';
import { mapWithConcurrency } from '#shared/async/map-with-concurrency.ts';
import { hasErrorCode } from '#shared/errors.ts';
import { openDatabaseSnapshot, toSourceDatabaseError } from '../foreign-data/database-snapshot.ts';
import { latestWrite } from '../foreign-data/files.ts';
import type { HalvoSourcePaths } from '../sources/source-paths.ts';
import { type HalvoSessionRow, type HalvoSourceRows, readSourceRows } from './source-rows.ts';
import {
  type HalvoTranscript,
  indexHalvoTranscripts,
  inspectTranscriptHead,
} from './transcripts.ts';

export interface HalvoSession extends HalvoSessionRow {
  /** Undefined if Halvo has lost it. */
  transcript: HalvoTranscript | undefined;
  /** False if it is certain that the user has written nothing. */
  hasUserText: boolean;
}

/** All that Halvo has, apart from the conversations. */
export interface HalvoContents extends Omit<HalvoSourceRows, 'sessions'> {
  sessions: readonly HalvoSession[];
  /** False if the database is damaged. */
  isComplete: boolean;
  /** Why some transcripts could not be looked for, if any. */
  transcriptFailure?: unknown;
}

const noRows: HalvoSourceRows = { sessions: [], automations: [], runs: [] };
const openFiles = 8;

/** Throws a `DataImportDomainError` if the database is locked or the disk is full. */
export async function readHalvoContents(
  { databasePath, projectsRoot }: HalvoSourcePaths,
  signal: AbortSignal,
): Promise<HalvoContents> {
  const { transcripts, failure } = await indexHalvoTranscripts(projectsRoot);
  const found = await readRows(databasePath, signal);
  const rows = found ?? { ...noRows, sessions: await listSessionsByTranscript(transcripts) };
  const sessions = await mapWithConcurrency(rows.sessions, openFiles, async (session) => {
    signal.throwIfAborted();
    const transcript = transcripts.get(session.id);
    const head = transcript && (await inspectTranscriptHead(transcript.path));
    const cwd = session.cwd ?? head?.cwd ?? null;
    return { ...session, cwd, transcript, hasUserText: head?.hasUserText ?? true };
  });
  return { ...rows, sessions, isComplete: found !== undefined, transcriptFailure: failure };
}

/** Returns undefined if the database is damaged. */
async function readRows(file: string, signal: AbortSignal): Promise<HalvoSourceRows | undefined> {
  if (!(await pathExists(file))) return noRows;
  try {
    await using snapshot = await openDatabaseSnapshot(file, { signal });
    return readSourceRows(snapshot.database);
  } catch (error) {
    const failure = toSourceDatabaseError(error, file);
    if (hasErrorCode(failure, 'SOURCE_DATABASE_DAMAGED')) return undefined;
    throw failure;
  }
}

/** The conversations are in files of their own, so a damaged database costs only their names and the schedules. */
function listSessionsByTranscript(
  transcripts: ReadonlyMap<string, HalvoTranscript>,
): Promise<HalvoSessionRow[]> {
  return mapWithConcurrency([...transcripts], openFiles, async ([id, { path: file }]) => {
    const unknown = { cwd: null, name: null, createdAt: null };
    return { id, ...unknown, updatedAt: await latestWrite(file) };
  });
}
