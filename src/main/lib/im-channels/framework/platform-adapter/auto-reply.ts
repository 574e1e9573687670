import { t } from '#main/lib/desktop/language.ts';
import type { AutoReplyState, PendingMessageSummary } from '../plugins/reply-records.ts';
import type { InboundMessage } from '../plugins/inbound-message.ts';

/** What the sender of a message is told at once: that the agent works on it, or what it waits for. */
export interface AutoReplyContext extends AutoReplyState {
  inboundMessage: Omit<InboundMessage, 'form'>;
}

type CallerContext = Readonly<Record<string, unknown>> | undefined;

/** The inputs of a conversation when the message was accepted. */
export interface InputQueueState {
  running?: { callerContext?: CallerContext; startedAt: number };
  queued: readonly { callerContext?: CallerContext }[];
}

export function buildAutoReplyFromQueueState(
  inboundMessage: InboundMessage,
  isQueued: boolean,
  { running, queued }: InputQueueState,
  now = Date.now(),
): AutoReplyContext {
  if (!isQueued) {
    return { status: 'processing', currentTask: null, pendingMessages: [], inboundMessage };
  }
  const currentTask = running && {
    ...summarize(running.callerContext),
    elapsedSeconds: Math.floor((now - running.startedAt) / 1000),
  };
  return {
    status: 'queued',
    currentTask: currentTask ?? null,
    pendingMessages: queued.map(({ callerContext }) => summarize(callerContext)),
    inboundMessage,
  };
}

/** Returns the automatic reply as plain text, for platforms that cannot show it as a card. */
export function formatAutoReplyFallback(autoReply: AutoReplyState): string {
  if (autoReply.status === 'processing') return t('channels.autoReply.processing');
  const { currentTask, pendingMessages } = autoReply;
  const blocks = [t('channels.autoReply.queued')];
  if (currentTask) {
    const elapsed = formatElapsed(currentTask.elapsedSeconds);
    blocks.push(`${t('channels.autoReply.currentTask')} ${quoteMessage(currentTask)} (${elapsed})`);
  }
  if (pendingMessages.length > 0) {
    const lines = pendingMessages.map((message) => `- ${quoteMessage(message)}`);
    blocks.push([t('channels.autoReply.pending'), ...lines].join('\n'));
  }
  return [...blocks, '---', t('channels.autoReply.stopHint')].join('\n\n');
}

/** Quotes a message. One from the desktop window is only mentioned, because its text is the user's own. */
export function quoteMessage({ text, ...media }: PendingMessageSummary): string {
  const icon = formatMediaIcon(media);
  if (text === '' && icon === '') return t('channels.autoReply.fromDesktop');
  return `"${text}"${icon}`;
}

function formatMediaIcon({
  hasImage,
  hasFile,
}: Pick<PendingMessageSummary, 'hasImage' | 'hasFile'>) {
  return `${hasImage ? ' 🖼️' : ''}${hasFile ? ' 📎' : ''}`;
}

export function formatElapsed(seconds: number): string {
  if (seconds < 60) return t('channels.autoReply.seconds', { count: seconds });
  return t('channels.autoReply.minutes', { count: Math.floor(seconds / 60) });
}

/** A message that was written in the desktop window has no facts of a sender. */
function summarize(context: CallerContext): PendingMessageSummary {
  const { text, senderName, hasImage, hasFile } = context ?? {};
  return {
    text: typeof text === 'string' ? text : '',
    senderName: typeof senderName === 'string' ? senderName : '',
    hasImage: hasImage === true,
    hasFile: hasFile === true,
  };
}
