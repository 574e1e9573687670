import type { ModelExecutionRouteV2 } from '#shared/models/session-route.ts';
import type { SessionContextBudgetService } from '../context-budget/session-context-budget-service.ts';
import { type HistoryRange, listModelHistory } from './checkpoint-messages.ts';

interface HistoryRequest extends HistoryRange {
  route: ModelExecutionRouteV2;
  currentUserMessage: string;
}

/**
 * Returns the most recent history that fits, for an agent whose transcript is gone. Returns an empty string if
 * there is none.
 */
export function buildHistoryReminder(
  { beforeSequence, ...request }: HistoryRequest,
  budget: Pick<SessionContextBudgetService, 'evaluate'>,
): string {
  const messages = listModelHistory({ subChatId: request.subChatId, beforeSequence });
  if (messages.length === 0) return '';
  const history = messages.map(({ role, text }) => ({ role, content: text }));
  const lines = budget
    .evaluate({ ...request, history })
    .history.map(({ role, content }) => `${role === 'user' ? 'User' : 'You'}: ${content}`);
  return `This conversation began earlier. What was said so far:\n\n${lines.join('\n\n')}`;
}
