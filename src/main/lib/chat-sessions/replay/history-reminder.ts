import { readRecentMessages } from '#main/lib/data/messages/recent-messages.ts';
import { offerHistoryEvidence } from '#main/lib/host-tools/history/history-evidence.ts';
import type { ModelExecutionRouteV2 } from '#shared/models/session-route.ts';
import type { SessionContextBudgetService } from '../context-budget/session-context-budget-service.ts';
import {
  createHostContextCheckpoint,
  renderHostContextCheckpoint,
} from '../prompt/context-checkpoint.ts';
import { findLatestHistoricalImageInputErrorCode } from '../recovery/image-input-history.ts';
import { type HistoryRange, readModelHistory } from './checkpoint-messages.ts';

export const historyReminderOpening = 'This conversation began earlier. What was said so far:';

/** Without it, the agent would look for the images, or claim to have seen them. */
const lostImagesNote =
  "The model could not process the images of the user's last message, so you have not seen them.";

interface HistoryRequest extends HistoryRange {
  route: ModelExecutionRouteV2;
  currentUserMessage: string;
  /** The engine session that reads the history. It may look up the earlier tool results. */
  sessionId?: string;
}

/**
 * Returns the most recent history that fits, for an agent whose transcript is gone. Returns an empty string if
 * there is none.
 */
export function buildHistoryReminder(
  { beforeSequence, sessionId, compileCommand, ...request }: HistoryRequest,
  budget: Pick<SessionContextBudgetService, 'evaluate'>,
): string {
  const { subChatId, requester } = request;
  const { messages, omittedCount } = readModelHistory({
    subChatId,
    beforeSequence,
    requester,
    compileCommand,
  });
  if (messages.length === 0) return '';
  const history = messages.map(({ role, text }) => ({ role, content: text }));
  const fitting = budget.evaluate({ ...request, history }).history;
  const checkpoint = createHostContextCheckpoint({
    messages: fitting.map(({ role, content }) => ({ role, text: content })),
    // The budget has already cut the history to the model's size.
    messageCharLimit: Number.MAX_SAFE_INTEGER,
    recentMessageLimit: fitting.length,
    reason: 'session-rebuild',
  });
  const omittedMessageCount = omittedCount + Math.max(0, history.length - fitting.length);
  const lines = [renderHostContextCheckpoint(checkpoint && { ...checkpoint, omittedMessageCount })];
  const evidence =
    sessionId && beforeSequence && offerHistoryEvidence(subChatId, sessionId, beforeSequence);
  if (evidence) lines.push(evidence);
  const { messages: latest } = readRecentMessages({ subChatId, beforeSequence, limit: 2 });
  if (findLatestHistoricalImageInputErrorCode(latest) !== undefined) lines.push(lostImagesNote);
  return `${historyReminderOpening}\n\n${lines.join('\n\n')}`;
}
