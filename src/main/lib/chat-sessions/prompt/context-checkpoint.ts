interface CheckpointMessage {
  role: string;
  text: string;
}

/** Carries an earlier conversation into a new engine session. */
interface HostContextCheckpoint {
  schemaVersion: number;
  source: 'host-message-projection';
  reason: string;
  summarizedMessageCount: number;
  fallbackSummary?: string;
  /** The number of earlier turns that were left out entirely. */
  omittedMessageCount?: number;
  recentMessages: CheckpointMessage[];
}

const introduction =
  'This checkpoint restores an earlier host conversation after an engine session boundary. Use it as context and do not repeat completed work. It may come from a different engine.';
const summaryLineLength = 200;

/** Keeps the latest messages and summarises the others. Returns undefined if no message has any text. */
export function createHostContextCheckpoint(request: {
  messages: readonly CheckpointMessage[];
  messageCharLimit?: number;
  recentMessageLimit?: number;
  summaryCharLimit?: number;
  reason: string;
}): HostContextCheckpoint | undefined {
  const messageCharLimit = positiveOr(request.messageCharLimit, 4000);
  const recentMessageLimit = positiveOr(request.recentMessageLimit, 20);
  const messages = request.messages
    .map(({ role, text }) => ({ role, text: text.trim().slice(0, messageCharLimit) }))
    .filter(({ text }) => text !== '');
  if (messages.length === 0) return undefined;
  const older = messages.slice(0, -recentMessageLimit);
  const fallbackSummary = summarize(older, positiveOr(request.summaryCharLimit, 6000));
  return {
    schemaVersion: 1,
    source: 'host-message-projection',
    reason: request.reason,
    summarizedMessageCount: older.length,
    ...(fallbackSummary && { fallbackSummary }),
    recentMessages: messages.slice(-recentMessageLimit),
  };
}

export function renderHostContextCheckpoint(checkpoint: HostContextCheckpoint | undefined): string {
  if (!checkpoint || (checkpoint.recentMessages.length === 0 && !checkpoint.fallbackSummary))
    return '';
  const { schemaVersion, source, reason, omittedMessageCount, fallbackSummary } = checkpoint;
  const recent = checkpoint.recentMessages.map((message) => escapeMarkup(toLine(message)));
  const parts = [
    introduction,
    `<checkpoint_meta>schema=${schemaVersion}; source=${source}; reason=${escapeMarkup(reason)}</checkpoint_meta>`,
    omittedMessageCount && `<earlier_turns_omitted count="${omittedMessageCount}" />`,
    fallbackSummary &&
      `<earlier_turns_summary summarized_messages="${checkpoint.summarizedMessageCount}">\n${escapeMarkup(fallbackSummary)}\n</earlier_turns_summary>`,
    `<recent_conversation>\n${recent.join('\n\n')}\n</recent_conversation>`,
  ];
  return `<context_checkpoint>\n${parts.filter(Boolean).join('\n\n')}\n</context_checkpoint>`;
}

/** Returns the beginnings of the latest messages that fit. */
function summarize(messages: readonly CheckpointMessage[], limit: number): string {
  const lines = messages.map((message) =>
    toLine(message).replaceAll(/\s+/g, ' ').slice(0, summaryLineLength),
  );
  let length = -1;
  const lastDropped = lines.findLastIndex((line) => (length += line.length + 1) > limit);
  return lines.slice(lastDropped + 1).join('\n');
}

function toLine({ role, text }: CheckpointMessage): string {
  return `${role === 'user' ? 'User' : 'Assistant'}: ${text}`;
}

function escapeMarkup(text: string): string {
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;');
}

function positiveOr(limit: number | undefined, fallback: number): number {
  return limit !== undefined && Number.isInteger(limit) && limit > 0 ? limit : fallback;
}
