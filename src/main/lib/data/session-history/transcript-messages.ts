import type { ToolPart } from '#shared/messages/assistant-parts.ts';
import type { MessageMetadata } from '#shared/messages/message.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import { sdkTranscriptSource, type StoredMessage } from '../messages/stored-message.ts';
import {
  contentBlocks,
  isHumanAuthoredSdkUserMessage,
  isInterruptionText,
  type SdkTranscriptEntry,
} from './transcript-entry.ts';
import {
  readAssistantParts,
  readToolResults,
  readUserParts,
  resultText,
  type TranscriptToolResult,
} from './transcript-parts.ts';

/**
 * Converts a transcript to stored messages. Consecutive assistant entries and their tool results become one
 * message.
 */
export function transcriptMessagesToStoredMessages(
  entries: readonly SdkTranscriptEntry[],
  chatId: string,
  subChatId: string,
  baseSequence = 0,
): StoredMessage[] {
  const stored: StoredMessage[] = [];
  entries.forEach((entry, index) => {
    const results = entry.message.role === 'user' ? readToolResults(entry) : [];
    if (results.length > 0) return mergeToolResultsIntoLastAssistant(stored, results);
    const message = transcriptMessageToStoredMessage(
      entry,
      chatId,
      subChatId,
      baseSequence + index,
    );
    if (!message) return undefined;
    const previous = stored.at(-1);
    if (message.role !== 'assistant' || previous?.role !== 'assistant') stored.push(message);
    else stored[stored.length - 1] = mergeAnswers(previous, message);
    return undefined;
  });
  return stored;
}

/** Converts one entry. Returns null if it has nothing to display. */
export function transcriptMessageToStoredMessage(
  entry: SdkTranscriptEntry,
  chatId: string,
  subChatId: string,
  sequence: number,
): StoredMessage | null {
  const { uuid, parentUuid, message } = entry;
  const parts = readParts(entry);
  if (parts.length === 0) return null;
  const isCompleted = message.role === 'assistant' && message.stop_reason === 'end_turn';
  return {
    id: uuid ?? `sdk-${subChatId}-${sequence}`,
    role: message.role,
    parts,
    metadata: {
      ...(uuid !== undefined && { sdkMessageUuid: uuid }),
      ...(parentUuid && { parentUuid }),
      ...(isCompleted && { status: 'completed' }),
      source: sdkTranscriptSource,
      chatId,
      subChatId,
    },
    sequence,
    createdAt: new Date(entry.timestamp),
  };
}

function readParts(entry: SdkTranscriptEntry): readonly MessagePart[] {
  switch (entry.message.role) {
    case 'assistant':
      return readAssistantParts(entry);
    case 'user':
      return isHumanAuthoredSdkUserMessage(entry) ? readUserParts(entry) : [];
    case 'system':
      return contentBlocks(entry).flatMap((block) =>
        block.type === 'text' && !isInterruptionText(block.text)
          ? [{ type: 'text', text: block.text }]
          : [],
      );
  }
}

function mergeAnswers(first: StoredMessage, second: StoredMessage): StoredMessage {
  return {
    ...first,
    parts: [...first.parts, ...second.parts],
    metadata: mergeAssistantMetadata(first.metadata, second.metadata),
  };
}

/**
 * Merges metadata, with `second` taking precedence. `sdkMessageUuids` lists all source entries in order, and
 * `sdkMessageUuid` is the last of them.
 */
export function mergeAssistantMetadata(
  first: MessageMetadata,
  second: MessageMetadata,
): MessageMetadata {
  const uuids = [
    ...(first.sdkMessageUuids ?? []),
    first.sdkMessageUuid,
    second.sdkMessageUuid,
    ...(second.sdkMessageUuids ?? []),
  ].filter((uuid) => uuid !== undefined);
  const sdkMessageUuids = [...new Set(uuids)];
  const sdkMessageUuid = sdkMessageUuids.at(-1);
  return {
    ...first,
    ...second,
    ...(sdkMessageUuid !== undefined && { sdkMessageUuid, sdkMessageUuids }),
  };
}

/**
 * Writes tool results into the matching calls of the last assistant message. Results without a match are
 * dropped.
 */
export function mergeToolResultsIntoLastAssistant(
  stored: StoredMessage[],
  results: readonly TranscriptToolResult[],
): void {
  const index = stored.findLastIndex(({ role }) => role === 'assistant');
  const answer = stored[index];
  if (!answer) return;
  const parts = answer.parts.map((part) => {
    const id = 'toolCallId' in part ? part.toolCallId : undefined;
    const result = results.find(({ toolUseId }) => toolUseId === id);
    return result ? applyToolResult(part as ToolPart, result) : part;
  });
  stored[index] = { ...answer, parts };
}

function applyToolResult(
  part: ToolPart,
  { output, isError, interrupted }: TranscriptToolResult,
): ToolPart {
  const { output: _output, errorText: _error, ...call } = part;
  if (interrupted) return { ...call, state: 'call', interrupted };
  if (!isError) return { ...call, state: 'output-available', output };
  return { ...call, state: 'output-error', output, errorText: resultText(output) };
}
