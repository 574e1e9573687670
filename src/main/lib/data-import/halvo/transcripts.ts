import { readdir, stat } from 'node:fs/promises';
import path from 'node:path';
import { errorCode } from '#shared/errors.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import { assertTaskImportConversationBudget } from '../foreign-data/conversation-budget.ts';
import type { ConversationRecord } from '../foreign-data/messages.ts';
import { readDirectory, readTime } from '../foreign-data/read-rows.ts';
import { openSourceFile, readSourceLines } from '../workflow/source-files.ts';
import {
  ASSISTANT_CONTENT_TYPES,
  type HalvoTranscriptLine,
  TRANSCRIPT_SUFFIX,
  type Unchecked,
  USER_CONTENT_TYPES,
  userPromptTags,
} from './halvo-format.ts';
import { decodeHalvoInlineBadges } from './inline-badges.ts';

export interface HalvoTranscript {
  path: string;
  size: number;
}

interface HalvoTranscriptIndex {
  transcripts: ReadonlyMap<string, HalvoTranscript>;
  /** Why some folders could not be read, if any. Transcripts that were not found may be in them. */
  failure?: unknown;
}

/** What a transcript tells about its session. */
interface TranscriptHead {
  cwd: string | null;
  /** False if it is certain that the user has written nothing. */
  hasUserText: boolean;
}

/** How far a transcript is searched for the folder of its session. */
const TRANSCRIPT_HEAD_BYTES = 64 * 1024;

/** Finds the transcripts by session. Of two for the same session, the larger one is kept. */
export async function indexHalvoTranscripts(projectsRoot: string): Promise<HalvoTranscriptIndex> {
  const transcripts = new Map<string, HalvoTranscript>();
  let failure: unknown;
  const list = async (directory: string) => {
    try {
      return await readdir(directory, { withFileTypes: true });
    } catch (error) {
      if (errorCode(error) !== 'ENOENT') failure = error;
      return [];
    }
  };
  for (const folder of await list(projectsRoot)) {
    if (!folder.isDirectory()) continue;
    const directory = path.join(projectsRoot, folder.name);
    for (const entry of await list(directory)) {
      if (!entry.isFile() || !entry.name.endsWith(TRANSCRIPT_SUFFIX)) continue;
      const sessionId = entry.name.slice(0, -TRANSCRIPT_SUFFIX.length);
      const file = path.join(directory, entry.name);
      const size = await stat(file).then(
        (found) => found.size,
        () => 0,
      );
      const found = { path: file, size };
      const known = transcripts.get(sessionId);
      if (!known || isPreferred(found, known)) transcripts.set(sessionId, found);
    }
  }
  return { transcripts, failure };
}

/** Reads only until it is clear whether the user has written anything. */
export async function inspectTranscriptHead(file: string): Promise<TranscriptHead> {
  let cwd: string | null = null;
  let hasUserText = false;
  let position = 0;
  try {
    for await (const line of readTranscriptLines(file)) {
      const entry = parseJson(line.toString());
      if (isRecord(entry)) cwd ??= readDirectory(entry.cwd);
      hasUserText ||= halvoLineHasMigratableUserText(entry);
      position += line.length;
      if (hasUserText && (cwd !== null || position > TRANSCRIPT_HEAD_BYTES)) break;
    }
    return { cwd, hasUserText };
  } catch {
    // Reading it again during the import tells the user why it failed.
    return { cwd, hasUserText: true };
  }
}

/**
 * Reads the messages of a transcript in the order of their times. Throws a `TaskImportConversationBudgetExceededError` for
 * one that is too large.
 */
export async function readHalvoTranscriptRecords(
  file: string,
): Promise<{ records: ConversationRecord[]; unparsableCount: number }> {
  const collector = createHalvoMessageCollector();
  for await (const line of readTranscriptLines(file)) {
    const text = line.toString();
    if (text.trim() !== '') collector.push(parseJson(text));
  }
  return collector.finish();
}

async function* readTranscriptLines(file: string): AsyncGenerator<Buffer> {
  await using handle = await openSourceFile(file);
  const { size } = await handle.stat();
  const footprint = { sourceBytes: size, itemCount: 0, largestItemBytes: 0 };
  assertTaskImportConversationBudget(footprint);
  for await (const line of readSourceLines(handle)) {
    footprint.itemCount += 1;
    footprint.largestItemBytes = Math.max(footprint.largestItemBytes, line.length);
    assertTaskImportConversationBudget(footprint);
    yield line;
  }
}

/** Collects the messages from the parsed lines of a transcript. A line that is no JSON is pushed as undefined. */
function createHalvoMessageCollector() {
  const records: ConversationRecord[] = [];
  let unparsableCount = 0;
  return {
    push(line: unknown): void {
      if (!isRecord(line)) {
        unparsableCount += 1;
        return;
      }
      // A message without a time belongs after the one before it.
      const previous = records.at(-1)?.timestamp ?? 0;
      for (const record of toMessageRecord(line)) {
        records.push({ ...record, timestamp: record.timestamp || previous });
      }
    },
    finish: () => ({
      records: records.toSorted((a, b) => a.timestamp - b.timestamp),
      unparsableCount,
    }),
  };
}

function halvoLineHasMigratableUserText(line: unknown): boolean {
  return isRecord(line) && toMessageRecord(line).some(({ role }) => role === 'user');
}

/** Returns nothing for a line without text of the conversation. */
function toMessageRecord(line: Unchecked<HalvoTranscriptLine>): ConversationRecord[] {
  const { type, message, timestamp } = line;
  if (type !== 'message' || !isRecord(message)) return [];
  const { role, content }: Unchecked<HalvoTranscriptLine['message']> = message;
  if ((role !== 'user' && role !== 'assistant') || !Array.isArray(content)) return [];
  const types = role === 'user' ? USER_CONTENT_TYPES : ASSISTANT_CONTENT_TYPES;
  const texts = content
    .filter(isRecord)
    .flatMap((part) => (types.has(part.type) && typeof part.text === 'string' ? part.text : []));
  const joined = texts.join('\n\n');
  const text = decodeHalvoInlineBadges(
    role === 'user' ? stripHalvoUserPrompt(joined) : joined.trim(),
  );
  if (text === '') return [];
  return [{ role, text, timestamp: readTime(timestamp) ?? 0 }];
}

/** Returns what the user has written, without the context that Halvo adds for the model. */
function stripHalvoUserPrompt(text: string): string {
  const { start, end } = userPromptTags;
  const from = text.indexOf(start);
  const to = text.lastIndexOf(end);
  return (from === -1 || to < from ? text : text.slice(from + start.length, to)).trim();
}

function isPreferred(a: HalvoTranscript, b: HalvoTranscript): boolean {
  return a.size === b.size ? a.path < b.path : a.size > b.size;
}
