import { listMessagesBySubChat } from '#main/lib/data/messages/history-pages.ts';
import type { StoredMessage } from '#main/lib/data/messages/stored-message.ts';
import {
  annotationHistoryBodyText,
  getAnnotationHistoryProjection,
} from '#shared/messages/annotations/history.ts';
import { getUserMessageText } from '#shared/messages/inline-parts.ts';
import type { ModelExecutionRouteV2 } from '#shared/models/session-route.ts';
import type { SessionContextBudgetService } from '../context-budget/session-context-budget-service.ts';
import { neutralizeHostTags } from '../prompt/host-tags.ts';
import { hasPassedPromptChecks } from './prompt-approval.ts';

const maxMessages = 60;

interface HistoryRequest {
  subChatId: string;
  beforeSequence?: number;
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
  const { subChatId } = request;
  const { messages } = listMessagesBySubChat({ subChatId, beforeSequence, limit: maxMessages });
  const history = messages
    .filter(({ metadata }) => hasPassedPromptChecks(metadata))
    .map((message) => ({ role: message.role, content: readForModel(message) }))
    .filter(({ content }) => content !== '');
  if (history.length === 0) return '';
  const lines = budget
    .evaluate({ ...request, history })
    .history.map(({ role, content }) => `${role === 'user' ? 'User' : 'You'}: ${content}`);
  return `This conversation began earlier. What was said so far:\n\n${lines.join('\n\n')}`;
}

function readForModel(message: StoredMessage): string {
  const history = getAnnotationHistoryProjection(message);
  if (!history) return neutralizeHostTags(getUserMessageText(message.parts, 'markdown').trim());
  const body = annotationHistoryBodyText(history.bodyParts, history.otherParts);
  return [neutralizeHostTags(body), history.literalText].filter(Boolean).join('\n\n');
}
