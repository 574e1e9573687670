import type { MessagePart } from '#shared/messages/parts.ts';
import type { ImportedMessage, TaskImportItem } from '../workflow/types.ts';

/** A message of which only the text is imported. */
export interface ConversationRecord {
  role: 'user' | 'assistant';
  text: string;
  /** In milliseconds, or 0 if it is unknown. */
  timestamp: number;
}

interface Conversation {
  subChatSourceKey: string;
  records: readonly ConversationRecord[];
  /** Stands for unknown times. */
  startedAt: number;
  /** The files that the agent has handed over. They come with its last answer. */
  files: readonly string[];
}

const messagesPerBatch = 200;
const charactersPerBatch = 2_000_000;

/** Yields the messages of a conversation in batches that are written without delaying windows. */
export function* toMessageBatches(conversation: Conversation): Generator<TaskImportItem> {
  const { subChatSourceKey, records, startedAt, files } = conversation;
  const lastAnswer = records.findLastIndex(({ role }) => role === 'assistant');
  let messages: ImportedMessage[] = [];
  let characters = 0;
  for (const [index, { role, text, timestamp }] of records.entries()) {
    // What the user has typed elsewhere is never read as markup of ours.
    const parts: MessagePart[] = [
      { type: 'text', text, ...(role === 'user' && { literal: true }) },
    ];
    if (index === lastAnswer && files.length > 0) parts.push(presentFiles(files, subChatSourceKey));
    messages.push({ role, parts, createdAt: timestamp || startedAt });
    characters += text.length;
    const isFull = messages.length >= messagesPerBatch || characters >= charactersPerBatch;
    if (!isFull && index < records.length - 1) continue;
    yield { kind: 'messages', subChatSourceKey, messages };
    messages = [];
    characters = 0;
  }
}

function presentFiles(paths: readonly string[], id: string): MessagePart {
  const toolName = 'nuvikwork_file_present_files';
  return {
    type: `tool-${toolName}`,
    toolCallId: id,
    toolName,
    state: 'output-available',
    input: { files: paths.map((file) => ({ file_path: file })) },
    output: {},
  };
}
