import { readRecentMessages } from '#main/lib/data/messages/recent-messages.ts';
import { sdkTranscriptSource, type StoredMessage } from '#main/lib/data/messages/stored-message.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { isRecord } from '#shared/json.ts';
import { extractVisibleText, isSystemNotification } from '#shared/messages/hidden-context.ts';
import { isToolPart } from '#shared/messages/message-accumulator.ts';
import type { ToolPart } from '#shared/messages/assistant-parts.ts';
import { deepFreeze } from '#shared/profile/merge.ts';
import { MemoryStore } from '../store/memory-store.ts';

const AWARENESS_CONTEXT_SNAPSHOT_VERSION = 'devizovev-awareness-context/v1';
const AWARENESS_MEMORY_SNAPSHOT_VERSION = 'devizovev-awareness-memory/v1';
const toolSummaryLength = 200;
/** The models are shown less. Reading all of a long conversation after each turn would hold up this process. */
const maxMessages = 200;

export interface AwarenessContextMessage {
  readonly role: 'user' | 'assistant';
  readonly text: string;
  readonly toolSummaries?: readonly string[];
}

/** The conversation that a review looks at. */
export interface AwarenessContextSnapshot {
  readonly version: string;
  readonly sourceTurnId: string;
  readonly messages: readonly AwarenessContextMessage[];
  readonly hash: string;
}

export interface AwarenessMemorySnapshot {
  version: string;
  memoryEntries: readonly string[];
  userEntries: readonly string[];
  hash: string;
}

/**
 * Returns the end of the conversation up to the turn, or null if the turn has no answer. It leaves out what others than
 * the writer of `inputIds` have said, and what the agent has answered them.
 */
export function captureAwarenessContextSnapshot({
  subChatId,
  sourceTurnId,
  inputIds,
  since,
}: {
  subChatId: string;
  sourceTurnId: string;
  inputIds: readonly string[];
  /** The answer up to which the conversation has been reviewed already. */
  since?: string;
}): AwarenessContextSnapshot | null {
  const { messages: stored } = readRecentMessages({ subChatId, limit: maxMessages });
  const findAnswer = (turnId?: string): number =>
    stored.findIndex(
      ({ role, id, metadata }) =>
        role === 'assistant' && (id === turnId || metadata.requestSetId === turnId),
    );
  const last = findAnswer(sourceTurnId);
  if (last === -1) return null;
  const first = since === undefined ? 0 : findAnswer(since) + 1;
  const messages = selectSpeaker(stored.slice(first, last + 1), inputIds).flatMap(
    (message) => toContextMessage(message) ?? [],
  );
  const content = { version: AWARENESS_CONTEXT_SNAPSHOT_VERSION, sourceTurnId, messages };
  return deepFreeze({ ...content, hash: sha256Hex(JSON.stringify(content)) });
}

export async function captureAwarenessMemorySnapshot(): Promise<AwarenessMemorySnapshot> {
  const store = MemoryStore.getInstance();
  await store.loadFromDisk();
  const entries = {
    memoryEntries: [...store.getEntries('memory')],
    userEntries: [...store.getEntries('user')],
  };
  const hash = sha256Hex(JSON.stringify(entries));
  return { version: AWARENESS_MEMORY_SNAPSHOT_VERSION, ...entries, hash };
}

function selectSpeaker(
  messages: readonly StoredMessage[],
  inputIds: readonly string[],
): StoredMessage[] {
  const isFromWindow = ({ metadata: { source } }: StoredMessage): boolean =>
    source === undefined || source === sdkTranscriptSource;
  const speakerOf = ({ metadata: { source, senderId } }: StoredMessage): string =>
    JSON.stringify([source, senderId]);
  const speakers = messages.filter(({ id }) => inputIds.includes(id)).map(speakerOf);
  let isSelected = true;
  return messages.filter((message) => {
    if (message.role === 'user') {
      isSelected = isFromWindow(message) || speakers.includes(speakerOf(message));
    }
    return isSelected;
  });
}

function toContextMessage(message: StoredMessage): AwarenessContextMessage | undefined {
  const { role, parts, metadata } = message;
  if (role === 'system' || isSystemNotification(message)) return undefined;
  const { promptApproval } = metadata;
  if (isRecord(promptApproval) && promptApproval.blocked === true) return undefined;
  const text = extractVisibleText(parts);
  const toolSummaries = parts.filter(isToolPart).map(summarizeToolCall);
  if (text === '' && toolSummaries.length === 0) return undefined;
  return { role, text, ...(toolSummaries.length > 0 && { toolSummaries }) };
}

function summarizeToolCall({ toolName, state, input }: ToolPart): string {
  const status = state === 'output-error' ? 'failed' : 'done';
  // The task folder's long path would leave no room for the file's name.
  const shortInput = JSON.stringify(input ?? {}).replaceAll(
    /(?:\/[^/"\\]+){4,}\/(?=[^/"\\])/g,
    '…/',
  );
  const summary = `${toolName} (${status}): ${shortInput}`;
  return summary.slice(0, toolSummaryLength);
}
