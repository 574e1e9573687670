import { randomUUID } from 'node:crypto';
import { isCronChat } from '#main/lib/data/chats/core/chat-fields.ts';
import { getChatRow } from '#main/lib/data/chats/read-chats.ts';
import type { TurnInputParams } from '#main/lib/data/turn-inputs/turn-input.ts';
import { toUserMessage } from '#main/lib/data/turn-inputs/user-message.ts';
import type { TrackingService } from '#main/lib/observability/tracking-service.ts';
import type { WorkbenchTracking } from '#shared/chat-session/submit-message.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { isSystemNotification } from '#shared/messages/hidden-context.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import {
  BUILTIN_WORKBENCH_EVENTS,
  RECRUITMENT_WORKBENCH_EVENTS,
} from '#shared/tracking-events/chat.ts';
import { isBuiltinWorkbenchMode } from '../environment/policy-environment.ts';

interface Account {
  accountId?: string;
  orgId?: string | null;
}

interface Deps {
  getAccount: () => Account | null | undefined;
  tracking: Pick<TrackingService, 'track'>;
  log: CategoryLogger;
}

type SubmissionField = 'workbenchSubmission' | 'builtinWorkbenchSubmission';

type SubmissionEvent = Record<string, unknown> & { event_type: string };

/** Marks an input that the user has sent from the recruitment workbench, and removes a mark that is out of date. */
export function prepareWorkbenchSubmission(
  params: TurnInputParams,
  source: string | undefined,
  createId: () => string = randomUUID,
): TurnInputParams {
  const context = params.workbenchTracking;
  const counts = isRecruitmentWorkbenchContext(context) && isOwnRequest(params, source);
  return mark(params, 'workbenchSubmission', counts ? context : undefined, createId);
}

/** Does the same for the built-in workbenches. */
export function prepareBuiltinWorkbenchSubmission(
  params: TurnInputParams,
  source: string | undefined,
  createId: () => string = randomUUID,
): TurnInputParams {
  const context = params.builtinWorkbenchTracking;
  const counts = isBuiltinWorkbenchMode(context?.workspaceModeId) && isOwnRequest(params, source);
  return mark(params, 'builtinWorkbenchSubmission', counts ? context : undefined, createId);
}

export function buildWorkbenchSubmissionEvent(
  params: TurnInputParams,
  queued: boolean,
  account?: Account | null,
): SubmissionEvent | null {
  const { context } = params.workbenchSubmission ?? {};
  if (!isRecruitmentWorkbenchContext(context)) return null;
  const eventType = RECRUITMENT_WORKBENCH_EVENTS.TASK_SUBMIT;
  return buildEvent(eventType, params, 'workbenchSubmission', queued, account);
}

export function buildBuiltinWorkbenchSubmissionEvent(
  params: TurnInputParams,
  queued: boolean,
  account?: Account | null,
): SubmissionEvent | null {
  const { context } = params.builtinWorkbenchSubmission ?? {};
  if (!isBuiltinWorkbenchMode(context?.workspaceModeId)) return null;
  const eventType = BUILTIN_WORKBENCH_EVENTS.TASK_SUBMIT;
  return buildEvent(eventType, params, 'builtinWorkbenchSubmission', queued, account);
}

/** Counts the tasks that are started from workbenches. A failure never affects the turn. */
export class WorkbenchSubmissions {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  track(params: TurnInputParams, queued: boolean): void {
    if (!params.workbenchSubmission && !params.builtinWorkbenchSubmission) return;
    const { getAccount, tracking, log } = this.#deps;
    try {
      const account = getAccount();
      const namespace = getChatRow(params.chatId)?.sessionNamespace ?? '';
      const appMode = AppProfile.resolveModeByNamespace(namespace)?.id;
      for (const event of [
        buildWorkbenchSubmissionEvent(params, queued, account),
        buildBuiltinWorkbenchSubmissionEvent(params, queued, account),
      ]) {
        if (event) tracking.track({ ...event, ...(appMode && { app_mode: appMode }) });
      }
    } catch (error) {
      log.debug('Workbench submission tracking failed', { error: errorMessage(error) });
    }
  }
}

function mark(
  params: TurnInputParams,
  field: SubmissionField,
  context: WorkbenchTracking | undefined,
  createId: () => string,
): TurnInputParams {
  if (context && params[field]) return params;
  if (!context) {
    if (!params[field]) return params;
    const { [field]: _outdated, ...rest } = params;
    return rest;
  }
  const submissionId = params.userMessageId || createId();
  return { ...params, [field]: { submissionId, context: { ...context } } };
}

function buildEvent(
  eventType: string,
  params: TurnInputParams,
  field: SubmissionField,
  queued: boolean,
  account: Account | null | undefined,
): SubmissionEvent {
  const { submissionId, context } = params[field]!;
  const { accountId, orgId } = account ?? {};
  return {
    event_type: eventType,
    schema_v: 1,
    ...buildWorkbenchUsageParams(context),
    submission_id: submissionId,
    submission_source: 'desktop',
    chat_id: params.chatId,
    sub_chat_id: params.subChatId,
    queued,
    ...(accountId && { user_id: accountId }),
    ...(orgId && { org_id: orgId }),
  };
}

/** Returns the fields by which events name the workbench. */
export function buildWorkbenchUsageParams(context: WorkbenchTracking): Record<string, unknown> {
  const { workbenchId, workbenchVersion, workspaceModeId } = context;
  return {
    workbench_id: workbenchId,
    workbench_version: workbenchVersion,
    workspace_mode_id: workspaceModeId,
  };
}

export function isRecruitmentWorkbenchContext(
  context: WorkbenchTracking | undefined,
): context is WorkbenchTracking {
  return (
    context !== undefined && context.workbenchId === AppProfile.policy.recruitmentWorkbenchId()
  );
}

/** Returns whether the user has written the message, rather than a schedule, another task or a command. */
function isOwnRequest(params: TurnInputParams, source: string | undefined): boolean {
  if (source !== 'desktop' || params.controlAction || params.callerContext?.delegation)
    return false;
  const { parts, metadata = {} } = toUserMessage(params);
  if (isSystemNotification({ role: 'user', parts, metadata })) return false;
  return !isCronChat.read(getChatRow(params.chatId));
}
