import { open } from 'node:fs/promises';
import {
  getSessionMessages,
  importSessionToStore,
  InMemorySessionStore,
} from '#platform/agent-sdk/session/session-store.ts';
import type { TranscriptEntry } from '#platform/agent-sdk/session/transcript-format.ts';
import {
  isValidSessionId,
  mainSessionTranscriptPath,
  withSdkConfigDirectory,
} from '#platform/agent-sdk/session/transcript-paths.ts';
import { isRecord } from '#shared/json.ts';
import { stripSdkInjectedBlocks } from '#shared/messages/hidden-context.ts';
import type { MessageMetadata } from '#shared/messages/message.ts';
import type { MessagePart } from '#shared/messages/parts.ts';

// These functions parse whole transcripts, so the application calls them only in a worker thread.

const maxEmptySessionBytes = 64 * 1024 * 1024;

export interface SdkSessionTranscript {
  sessionId: string;
  cwd: string;
}

interface TargetRequest extends SdkSessionTranscript {
  /** The ids under which the host may have sent the message. One that is found makes the anchor unnecessary. */
  knownIds: readonly string[];
  /** The parts of the answer before the replayed message. */
  previousParts: readonly MessagePart[];
  previousMetadata: MessageMetadata;
  targetText: string;
}

type TargetFailure =
  | 'transcript-missing'
  | 'anchor-missing'
  | 'anchor-ambiguous'
  | 'target-empty'
  | 'next-not-user'
  | 'next-text-mismatch';

type TargetResult = { userId: string } | { userId?: undefined; reason: TargetFailure };

interface EmptySessionRequest extends SdkSessionTranscript {
  configDirectory?: string;
  userMessageId: string;
}

export interface TranscriptUserMessage {
  uuid: string;
  texts: string[];
}

/** Finds the transcript's id of the user message that is to be replayed. */
async function resolveTarget(request: TargetRequest, home: string): Promise<TargetResult> {
  const messages = await readMessages(request, home);
  if (!messages) return { reason: 'transcript-missing' };
  const known = messages.find(
    ({ type, uuid }) => type === 'user' && request.knownIds.includes(uuid),
  );
  if (known) return { userId: known.uuid };

  const [anchor, ...others] = findAnchors(messages, request);
  if (!anchor) return { reason: 'anchor-missing' };
  if (others.length > 0) return { reason: 'anchor-ambiguous' };
  const targetText = request.targetText.trim();
  if (targetText === '') return { reason: 'target-empty' };
  const next = messages[messages.indexOf(anchor) + 1];
  if (next?.type !== 'user') return { reason: 'next-not-user' };
  return textOf(next) === targetText ? { userId: next.uuid } : { reason: 'next-text-mismatch' };
}

/** Returns true if a rewind has left nothing in the session. Throws if the transcript is missing or malformed. */
async function isEmptyRewoundSession(
  { sessionId, cwd, configDirectory, userMessageId }: EmptySessionRequest,
  home: string,
): Promise<boolean> {
  if (!isValidSessionId(sessionId)) return false;
  const file = await open(mainSessionTranscriptPath(cwd, sessionId, configDirectory ?? home));
  try {
    const before = await file.stat({ bigint: true });
    if (before.size > maxEmptySessionBytes) return false;
    const decoder = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true });
    if (!endsRewound(decoder.decode(await file.readFile()), sessionId, userMessageId)) return false;
    const after = await file.stat({ bigint: true });
    return (['size', 'mtimeNs', 'ctimeNs'] as const).every((key) => before[key] === after[key]);
  } finally {
    await file.close();
  }
}

/** Returns the texts of the session's user messages, or undefined if it has no transcript. */
async function readUserMessages(
  transcript: SdkSessionTranscript,
  home: string,
): Promise<TranscriptUserMessage[] | undefined> {
  return (await readMessages(transcript, home))
    ?.filter(({ type }) => type === 'user')
    .map((entry) => ({ uuid: entry.uuid, texts: textsOf(entry) }));
}

export const transcriptReader = { resolveTarget, isEmptyRewoundSession, readUserMessages };

export type TranscriptReader = typeof transcriptReader;

async function readMessages(
  { sessionId, cwd }: SdkSessionTranscript,
  home: string,
): Promise<readonly TranscriptEntry[] | undefined> {
  if (!isValidSessionId(sessionId)) return undefined;
  const sessionStore = new InMemorySessionStore();
  try {
    await withSdkConfigDirectory(home, () =>
      importSessionToStore(sessionId, sessionStore, { dir: cwd }),
    );
  } catch (error) {
    if (error instanceof Error && isRecord(error.cause) && error.cause.code === 'ENOENT') {
      return undefined;
    }
    throw error;
  }
  return getSessionMessages(sessionId, {
    sessionStore,
    view: 'historical',
    includeSystemMessages: true,
  });
}

/** Returns the transcript messages that may be the end of the previous answer. */
function findAnchors(
  messages: readonly TranscriptEntry[],
  { previousParts, previousMetadata }: TargetRequest,
): TranscriptEntry[] {
  const { sdkMessageUuid, sdkMessageUuids, finalTextId } = previousMetadata;
  const ids = [sdkMessageUuid, ...(Array.isArray(sdkMessageUuids) ? sdkMessageUuids : [])];
  const answers = messages.filter(({ type }) => type === 'assistant');
  const byId = answers.findLast(({ uuid }) => ids.includes(uuid));
  if (byId) return [byId];
  const texts = previousParts.filter((part) => part.type === 'text');
  const final = texts.find((part) => 'id' in part && part.id === finalTextId) ?? texts.at(-1);
  const finalText = final?.text.trim();
  return finalText ? answers.filter((answer) => textOf(answer) === finalText) : [];
}

function endsRewound(transcript: string, sessionId: string, userMessageId: string): boolean {
  let isRewound = false;
  for (const line of transcript.split('\n')) {
    if (line.trim() === '') continue;
    const record: unknown = JSON.parse(line);
    if (!isRecord(record) || record.uuid === userMessageId) return false;
    if (record.type === 'user' || record.type === 'assistant') isRewound = false;
    if (record.type !== 'active-leaf') continue;
    isRewound =
      record.sessionId === sessionId &&
      record.leafUuid === null &&
      record.explicit === true &&
      record.rewound === true;
  }
  return isRewound;
}

function textsOf(entry: TranscriptEntry): string[] {
  if (entry.type === 'system') return [];
  const { content } = entry.message;
  if (typeof content === 'string') return [content];
  return content.flatMap((block) => (block.type === 'text' ? block.text : []));
}

/** Returns what the user or the model wrote, without the reminders that the host added. */
function textOf(entry: TranscriptEntry): string {
  return withoutReminders(textsOf(entry).join('\n'));
}

export function withoutReminders(text: string): string {
  return stripSdkInjectedBlocks(text).trim();
}
