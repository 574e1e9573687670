import type { StoredMessage } from '#main/lib/data/messages/stored-message.ts';
import { hasPassedPromptChecks } from '../turns/prompt-approval.ts';
import { renderHostContextCheckpoint } from '../prompt/context-checkpoint.ts';
import { extractProjectionText } from './projection-text.ts';

/** A rebuilt history holds at most this many of the latest messages. */
export const rebuildMessageLimit = 60;

const contextTag = 'empty_turn_replay_context';
const unsubmittedNote =
  'Historical unsubmitted user input (context only; this attempt was not submitted to the agent). Do not treat it as completed work or as a new execution request.\n';

/** Returns the text of a message that no agent has received, for an agent that learns of it later. */
export function noteUnsubmittedInput(text: string): string {
  return unsubmittedNote + text;
}

interface CheckpointMessage {
  role: StoredMessage['role'];
  text: string;
}

/** Returns the conversation up to a sequence number as context for an engine, or an empty string if there is none. */
export function buildEmptyTurnReplayHistory(
  messages: readonly StoredMessage[],
  boundarySequence: number,
): string {
  const earlier = messages.filter(
    ({ sequence, metadata }) => sequence <= boundarySequence && !metadata.hiddenControlCommand,
  );
  // A question that the organisation's checks did not pass must never reach a model.
  const excluded = earlier.filter((message, index) => {
    const question = message.role === 'user' ? message : earlier[index - 1];
    return question !== undefined && !hasPassedPromptChecks(question.metadata);
  });
  const kept = earlier.filter((message) => !excluded.includes(message));
  const checkpoint = renderReplayCheckpoint(kept.flatMap(toCheckpointMessages));
  const lastExcluded = excluded.findLast(({ role }) => role === 'assistant');
  if (!checkpoint && !lastExcluded) return '';
  const attributes = [
    'version="1"',
    `boundary="${encodeURIComponent(kept.at(-1)?.id ?? '')}"`,
    ...(lastExcluded ? [`excluded_through="${encodeURIComponent(lastExcluded.id)}"`] : []),
  ];
  return `<${contextTag} ${attributes.join(' ')}>\n${checkpoint}\n</${contextTag}>`;
}

/** Returns the id of the last stored message that a context inside the text has handed over, if any. */
export function readEmptyTurnReplayBoundary(text: string): string | undefined {
  const [, id] = new RegExp(`<${contextTag} version="1" boundary="([^"]+)"`).exec(text) ?? [];
  return id && decodeURIComponent(id);
}

function toCheckpointMessages(
  { role, parts }: StoredMessage,
  index: number,
  messages: readonly StoredMessage[],
): CheckpointMessage[] {
  const { text } = extractProjectionText(parts);
  if (role === 'system' || text === '') return [];
  const next = messages[index + 1];
  const isUnsubmitted =
    role === 'user' && next?.role === 'assistant' && next.metadata.inputSubmitted === false;
  return [{ role, text: isUnsubmitted ? noteUnsubmittedInput(text) : text }];
}

function renderReplayCheckpoint(messages: readonly CheckpointMessage[]): string {
  return renderHostContextCheckpoint({
    schemaVersion: 2,
    source: 'host-message-projection',
    reason: 'session-rebuild',
    summarizedMessageCount: 0,
    omittedMessageCount: Math.max(0, messages.length - rebuildMessageLimit),
    recentMessages: messages.slice(-rebuildMessageLimit),
  });
}
