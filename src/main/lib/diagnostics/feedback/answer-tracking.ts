import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { workspaceMode } from '#main/lib/data/chats/sub-chat-sessions.ts';
import { subChats } from '#main/lib/data/chats/schema.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { agentTraceService } from '#main/lib/observability/traces/agent-trace-service.ts';
import { trackingService } from '#main/lib/observability/tracking-service.ts';
import type { AnswerFeedbackPatch } from '#shared/diagnostics/answer-feedback.ts';
import { errorMessage } from '#shared/errors.ts';
import { eq } from 'drizzle-orm';
import { isCronFeedbackSubChat, readFeedbackMessageMetadata } from '../timeline/chat-context.ts';

const log = createCategoryLogger('Feedback');
const scheduledTaskModule = 'scheduled_task';
const traceparentPattern = /^[\da-f]{2}-([\da-f]{32})-([\da-f]{16})-[\da-f]{2}$/;

/** What the user has done below an answer. Each action is a usage event of its own. */
export const answerFeedbackActions = [
  'attitude_like',
  'attitude_dislike',
  'attitude_cancel',
  'artifact_like',
  'artifact_dislike',
  'artifact_cancel',
  'comment',
] as const;
type AnswerFeedbackAction = (typeof answerFeedbackActions)[number];

interface MessageReference {
  chatId?: string;
  subChatId: string;
  messageId?: string;
}

/** How an answer was made, as far as it is stored with it. */
export interface FeedbackMessageContext {
  sessionId?: string;
  requestSetId?: string;
  modelId?: string;
  traceId?: string;
  traceparent?: string;
  providerName?: string;
}

export interface AnswerFeedbackInput extends MessageReference {
  messageId: string;
  sessionId?: string;
  workspaceModeId?: string;
  reasonCodes?: readonly string[];
  /** The user's comment. */
  detail?: string;
}

/** Returns how the answer was made. Throws `LocalIdentityError` if it is another user's. */
export function resolveFeedbackMessageContext(reference: MessageReference): FeedbackMessageContext {
  const { subChatId, messageId } = reference;
  if (messageId === undefined) return {};
  try {
    const metadata = readFeedbackMessageMetadata(reference) ?? {};
    const names = [
      'sessionId',
      'requestSetId',
      'modelId',
      'traceId',
      'traceparent',
      'providerName',
    ] as const;
    const entries = names.map((name) => [name, metadata[name]] as const);
    return Object.fromEntries(
      entries.filter(([, value]) => typeof value === 'string' && value !== ''),
    );
  } catch (error) {
    if (error instanceof LocalIdentityError) throw error;
    const details = { subChatId, messageId, error: errorMessage(error) };
    log.warn('Failed to resolve feedback message attribution', details);
    return {};
  }
}

export function buildFeedbackTrackingPayload(
  eventType: string,
  input: Omit<AnswerFeedbackInput, 'chatId' | 'subChatId'>,
  isScheduledTask: boolean,
) {
  const { sessionId, messageId, workspaceModeId = 'general', reasonCodes = [], detail } = input;
  return {
    event_type: eventType,
    ...(sessionId && { session_id: sessionId }),
    message_id: messageId,
    request_set_id: messageId,
    workspace_mode_id: workspaceModeId,
    ...(isScheduledTask && { feature_module: scheduledTaskModule }),
    ...(reasonCodes.length > 0 && { reason_codes: reasonCodes }),
    ...(detail && { detail }),
  };
}

/** Adds the feedback to the trace of the answer's turn. Returns false if that turn was not traced. */
export async function recordAgentTrackFeedbackWithContext(
  action: string,
  input: Omit<AnswerFeedbackInput, 'messageId'> & { messageId?: string },
  { traceparent = '', requestSetId }: FeedbackMessageContext,
): Promise<boolean> {
  const { chatId, subChatId, messageId, reasonCodes = [], workspaceModeId, detail } = input;
  if (messageId === undefined) return false;
  const [, traceId, spanId] = traceparentPattern.exec(traceparent) ?? [];
  if (!traceId || !spanId) return false;
  try {
    return await agentTraceService.recordAction(
      'agent.feedback',
      { traceId, spanId },
      {
        'gen_ai.conversation.id': chatId ?? subChatId,
        'nk.turn.id': requestSetId ?? messageId,
        'nk.feedback.action': action,
        'nk.feedback.reasons': reasonCodes.join(','),
        ...(workspaceModeId && { 'nk.feedback.workspace_mode': workspaceModeId }),
        ...(detail && { 'nk.feedback.comment': detail }),
      },
    );
  } catch (error) {
    const details = { subChatId, messageId, error: errorMessage(error) };
    log.warn('Failed to record AgentTrack feedback span', details);
    return false;
  }
}

/** Reports one event about an answer. Throws only `LocalIdentityError`. */
export async function submitFeedbackTracking(
  label: string,
  event: string,
  input: AnswerFeedbackInput,
): Promise<{ success: boolean }> {
  const { subChatId, sessionId, messageId, chatId } = input;
  log.debug(`${label} feedback request received`, { subChatId, sessionId, messageId, chatId });
  try {
    const isScheduledTask = isCronFeedbackSubChat(subChatId);
    const payload = buildFeedbackTrackingPayload(event, input, isScheduledTask);
    const success = await trackingService.trackImmediate(payload);
    log.info(`${label} feedback completed`, { success });
    return { success };
  } catch (error) {
    if (error instanceof LocalIdentityError) throw error;
    log.error(`${label} feedback failed`, { error: errorMessage(error) });
    return { success: false };
  }
}

/** Reports an opinion that the user has just given, with how the answer was made. */
export async function reportAnswerFeedback(
  answer: Required<MessageReference>,
  { reasonOptionIds, comment }: Pick<AnswerFeedbackPatch, 'reasonOptionIds' | 'comment'>,
  action: AnswerFeedbackAction,
): Promise<void> {
  const context = resolveFeedbackMessageContext(answer);
  const { sessionId } = context;
  const input = {
    ...answer,
    sessionId,
    workspaceModeId: readWorkspaceMode(answer.subChatId),
    reasonCodes: reasonOptionIds,
    detail: comment,
  };
  await submitFeedbackTracking(action, `agent_answer_${action}`, input);
  await recordAgentTrackFeedbackWithContext(action, input, context);
}

function readWorkspaceMode(subChatId: string): string | undefined {
  const byId = eq(subChats.id, subChatId);
  const row = getDatabase().select({ ext: subChats.ext }).from(subChats).where(byId).get();
  return workspaceMode.read(row);
}
