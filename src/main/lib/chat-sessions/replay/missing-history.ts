import type { StoredMessage } from '#main/lib/data/messages/stored-message.ts';
import { hasAgentOutput } from '#shared/messages/message.ts';
import { historyReminderOpening } from './history-reminder.ts';
import { hasPassedPromptChecks } from '../turns/prompt-approval.ts';
import { readEmptyTurnReplayBoundary, rebuildMessageLimit } from './empty-replay-history.ts';
import { extractProjectionText } from './projection-text.ts';
import { type TranscriptUserMessage, withoutReminders } from './transcript-reader.ts';

const matchPrefixLength = 200;

interface MissingHistoryRequest {
  messages: readonly StoredMessage[];
  /** The user messages of the engine's transcript, or undefined if it has none. */
  transcript: readonly TranscriptUserMessage[] | undefined;
}

interface Corpus {
  /** The stored messages that the transcript holds by id, or as history that was handed over. */
  covered: Set<string>;
  /** The questions whose turn failed or was stopped before the agent began, so that a transcript is right to lack them. */
  excluded: Set<string>;
  /** True if the transcript holds no user message to compare with. */
  needsUpgrade: boolean;
  segments: string[];
}

/** Returns the recent user messages that the engine's own transcript lacks. */
export function findTranscriptMissingHistory(request: MissingHistoryRequest): StoredMessage[] {
  return findMissing(request, (text, segment) =>
    text.length > matchPrefixLength
      ? segment.startsWith(text.slice(0, matchPrefixLength))
      : segment === text,
  );
}

/** Does the same for an imported transcript, whose writer may have wrapped each message in text of its own. */
export function findImportedTranscriptMissingHistory(
  request: MissingHistoryRequest,
): StoredMessage[] {
  return findMissing(request, (text, segment) =>
    segment.includes(text.slice(0, matchPrefixLength)),
  );
}

function findMissing(
  { messages, transcript }: MissingHistoryRequest,
  matches: (text: string, segment: string) => boolean,
): StoredMessage[] {
  if (!transcript) return [];
  const { covered, excluded, needsUpgrade, segments } = readCorpus(messages, transcript);
  return messages.slice(-rebuildMessageLimit).filter(({ id, role, parts, metadata }) => {
    if (role !== 'user' || !hasPassedPromptChecks(metadata)) return false;
    if (covered.has(id) || excluded.has(id)) return false;
    const text = normalize(extractProjectionText(parts).text);
    return text !== '' && (needsUpgrade || !segments.some((segment) => matches(text, segment)));
  });
}

function readCorpus(
  messages: readonly StoredMessage[],
  transcript: readonly TranscriptUserMessage[],
): Corpus {
  const uuids = new Set(transcript.map(({ uuid }) => uuid));
  const boundaries = new Set(
    transcript.flatMap(({ uuid, texts }) =>
      texts.map((text) =>
        text.includes(historyReminderOpening) ? uuid : readEmptyTurnReplayBoundary(text),
      ),
    ),
  );
  const handedOver = messages.findLastIndex(({ id }) => boundaries.has(id));
  const covered = messages.filter(
    ({ id, metadata }, index) =>
      index <= handedOver || uuids.has(id) || uuids.has(metadata.sdkMessageUuid ?? ''),
  );
  const excluded = messages.filter((_, index) => {
    const answer = messages[index + 1];
    // A crash may have come before the question was in the transcript, or before a message that joined a turn was.
    const isCutOff = answer?.role !== 'assistant' || answer.metadata.taskStatus === 'interrupted';
    return !isCutOff && !hasAgentOutput(answer);
  });
  return {
    covered: new Set(covered.map(({ id }) => id)),
    excluded: new Set(excluded.map(({ id }) => id)),
    needsUpgrade: transcript.length === 0,
    segments: transcript.map(({ texts }) => normalize(withoutReminders(texts.join('\n')))),
  };
}

function normalize(text: string): string {
  return text.replaceAll(/\s+/g, ' ').trim();
}
