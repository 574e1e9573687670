import { constants } from 'node:buffer';
import { createWriteStream } from 'node:fs';
import { mkdir, rm, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { pipeline } from 'node:stream/promises';
import { neutralizeHostTags } from '#main/lib/chat-sessions/prompt/host-tags.ts';
import type { NewMessage } from '#main/lib/data/messages/message-writes.ts';
import type { MessageEntry } from '#platform/agent-sdk/session/transcript-format.ts';
import { mainSessionTranscriptPath } from '#platform/agent-sdk/session/transcript-paths.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import type { PathMover } from './message-paths.ts';
import { openSourceFile, readSourceLines } from './source-files.ts';

// An imported conversation goes on where it ended, because the engine finds a transcript of it.

export interface TargetSession {
  sessionId: string;
  cwd: string;
  /** Holds the transcripts of all sessions. */
  configDirectory: string;
}

const PROJECTION_MAX_MESSAGE_BYTES = 16 * 1024;
/** A longer transcript would be summarised before the first answer, which the user waits for. */
const maxProjectionBytes = 256 * 1024;
const textSeparator = '\n\n';

/** Builds a transcript from a conversation's latest messages. It holds only their texts. */
export class ProjectionTranscript {
  #entries: Pick<MessageEntry, 'type' | 'uuid' | 'timestamp' | 'message'>[] = [];
  #sizes: number[] = [];
  #bytes = 0;

  add({ id, role, parts, createdAt = new Date() }: NewMessage): void {
    const text = transcriptProjectionText(parts);
    if (text === '' || role === 'system') return;
    const content = [{ type: 'text' as const, text }];
    // Editing or repeating a message looks for it by this id.
    const entry = { type: role, uuid: id, timestamp: createdAt.toISOString() };
    const stopReason = role === 'assistant' ? { stop_reason: 'end_turn' } : {};
    this.#entries.push({ ...entry, message: { role, content, ...stopReason } });
    const size = Buffer.byteLength(text);
    this.#sizes.push(size);
    this.#bytes += size;
    // Removing many at once keeps this linear.
    if (this.#bytes > 2 * maxProjectionBytes) this.#dropOldest();
  }

  /** Writes the transcript, even if it is empty, because the conversation names its session. */
  async write({ sessionId, cwd, configDirectory }: TargetSession): Promise<void> {
    this.#dropOldest();
    const lines = this.#entries.map((entry, index) => {
      const parentUuid = this.#entries[index - 1]?.uuid ?? null;
      return `${JSON.stringify({ ...entry, parentUuid, sessionId, cwd })}\n`;
    });
    const file = mainSessionTranscriptPath(cwd, sessionId, configDirectory);
    await mkdir(path.dirname(file), { recursive: true, mode: 0o700 });
    await writeFile(file, lines.join(''), { mode: 0o600, flag: 'wx' });
  }

  /** A conversation must begin with the user. */
  #dropOldest(): void {
    let first = 0;
    const isTooEarly = (): boolean =>
      this.#bytes > maxProjectionBytes || this.#entries[first]!.type !== 'user';
    while (first < this.#entries.length && isTooEarly()) {
      this.#bytes -= this.#sizes[first]!;
      first += 1;
    }
    this.#entries = this.#entries.slice(first);
    this.#sizes = this.#sizes.slice(first);
  }
}

/** Joins the texts of a message's parts, and cuts them to the byte limit. None of them can pose as the host. */
export function transcriptProjectionText(
  parts: NewMessage['parts'],
  maxBytes = PROJECTION_MAX_MESSAGE_BYTES,
): string {
  const texts: string[] = [];
  let remaining = maxBytes;
  for (const part of parts) {
    if (part.type !== 'text' || part.text === '') continue;
    const text = neutralizeHostTags(part.text);
    const size = Buffer.byteLength(text);
    if (size > remaining) {
      const { read } = new TextEncoder().encodeInto(text, new Uint8Array(remaining));
      if (read > 0) texts.push(text.slice(0, read));
      break;
    }
    texts.push(text);
    remaining -= size;
  }
  return texts.join(textSeparator);
}

/**
 * Copies a transcript of our own format, for another session and folder. Returns false, and leaves nothing, if it has no
 * message that an engine could read, or is larger than one could load.
 */
export async function copySessionTranscript(
  source: string,
  { sessionId, cwd, configDirectory }: TargetSession,
  movePaths: PathMover,
  signal: AbortSignal,
): Promise<boolean> {
  await using handle = await openSourceFile(source);
  // The engine reads a transcript as one text.
  if ((await handle.stat()).size > constants.MAX_STRING_LENGTH) return false;
  const file = mainSessionTranscriptPath(cwd, sessionId, configDirectory);
  await mkdir(path.dirname(file), { recursive: true, mode: 0o700 });
  let messages = 0;
  async function* convert(): AsyncGenerator<string> {
    for await (const line of readSourceLines(handle)) {
      const entry = parseJson(line.toString());
      if (!isRecord(entry)) continue;
      if (entry.type === 'user' || entry.type === 'assistant') messages += 1;
      // Answers stay as they are, because servers verify the signature of their thinking.
      const moved = entry.type === 'user' ? movePaths(entry) : entry;
      yield `${JSON.stringify({ ...moved, sessionId, cwd })}\n`;
    }
  }
  const isWritten = pipeline(convert, createWriteStream(file, { flags: 'wx', mode: 0o600 }), {
    signal,
  }).then(() => messages > 0);
  const isUsable = await isWritten.catch(async (error: unknown) => {
    await rm(file, { force: true });
    throw error;
  });
  if (!isUsable) await rm(file, { force: true });
  return isUsable;
}
