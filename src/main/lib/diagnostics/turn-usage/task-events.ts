import {
  buildWorkbenchUsageParams,
  isRecruitmentWorkbenchContext,
} from '#main/lib/chat-sessions/turns/workbench-submissions.ts';
import type { TurnInputParams } from '#main/lib/data/turn-inputs/turn-input.ts';
import { pickTerminalFailureTallyoFields } from '#main/lib/observability/tracking-fields.ts';
import type { TrackingEvent } from '#main/lib/observability/tracking-transport.ts';
import { MODEL_EXECUTION_HARNESSES } from '#shared/profile/schema/execution-modes.ts';
import { CHAT_EVENTS, RECRUITMENT_WORKBENCH_EVENTS } from '#shared/tracking-events/chat.ts';
import {
  buildTaskFailureDiagnostics,
  type TaskFailure,
  terminalFailureDiagnosticFields,
} from './failure-classes.ts';

export interface ChatTaskContext {
  sessionId?: string;
  turnId: string;
  subChatId: string;
  workspaceModeId?: string;
  model?: string;
  userId?: string;
  orgId?: string | null;
  sessionAppModeId?: string;
  harness?: string;
}

/** Returns the fields by which the events of one turn belong together. */
export function buildChatTaskTrackingContext(context: ChatTaskContext): Record<string, unknown> {
  const { sessionId = '', turnId, subChatId, workspaceModeId, model, userId, orgId } = context;
  return {
    session_id: sessionId,
    turn_id: turnId,
    'x-mm-client-request-id': turnId,
    sub_chat_id: subChatId,
    ...(workspaceModeId && { workspace_mode_id: workspaceModeId }),
    ...(model && { model }),
    ...(userId && { user_id: userId }),
    ...(orgId && { org_id: orgId }),
    ...(context.sessionAppModeId && { app_mode: context.sessionAppModeId }),
  };
}

interface FailedTask {
  context: ChatTaskContext;
  failure: TaskFailure;
  /** The fields of the connector or tool that the user still has to fill in. */
  missingFields?: readonly string[];
  retryCount?: number;
  isRetryExhausted?: boolean;
}

export function buildChatTaskFailureEvent(input: FailedTask): TrackingEvent {
  const { context, failure, missingFields = [], retryCount, isRetryExhausted } = input;
  const { harness, workspaceModeId } = context;
  const isKnownHarness = MODEL_EXECUTION_HARNESSES.some((known) => known === harness);
  return {
    event_type: CHAT_EVENTS.TASK_FAILED,
    ...buildChatTaskTrackingContext(context),
    result: 'failure',
    error_type: failure.errorType,
    ...buildTaskFailureDiagnostics(failure),
    ...pickTerminalFailureTallyoFields({
      ...terminalFailureDiagnosticFields(failure.terminalFailure),
      ...(missingFields.length > 0 && { error_missing_fields: missingFields.join(',') }),
    }),
    ...(isKnownHarness && { harness }),
    ...(retryCount !== undefined && { retry_count: retryCount }),
    ...(isRetryExhausted !== undefined && { retry_exhausted: isRetryExhausted }),
    workspace_mode_id: workspaceModeId,
  };
}

const recruitmentEvents: Readonly<Record<string, string>> = {
  [CHAT_EVENTS.TASK_COMPLETE]: RECRUITMENT_WORKBENCH_EVENTS.TASK_COMPLETE,
  [CHAT_EVENTS.TASK_FAILED]: RECRUITMENT_WORKBENCH_EVENTS.TASK_FAILED,
};

/** Returns the event for a task of the recruitment workbench, whose results are counted on their own. */
export function buildRecruitmentTaskResultEvent(
  event: TrackingEvent,
  { submissionId, context }: Partial<NonNullable<TurnInputParams['workbenchSubmission']>> = {},
): TrackingEvent | undefined {
  const eventType = recruitmentEvents[event.event_type];
  if (!submissionId || !eventType || !isRecruitmentWorkbenchContext(context)) return undefined;
  return {
    ...event,
    ...buildWorkbenchUsageParams(context),
    event_type: eventType,
    schema_v: 1,
    submission_id: submissionId,
    submission_source: 'desktop',
  };
}
