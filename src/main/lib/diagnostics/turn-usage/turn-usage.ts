import type { ChatSessions } from '#main/lib/chat-sessions/create-chat-sessions.ts';
import type { RunningTurn } from '#main/lib/chat-sessions/turns/running-turn.ts';
import type { TurnInputParams } from '#main/lib/data/turn-inputs/turn-input.ts';
import type { TrackingEvent } from '#main/lib/observability/tracking-transport.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import type { SessionEvent, SessionEventOf } from '#shared/messages/session-events.ts';
import { CHAT_EVENTS } from '#shared/tracking-events/chat.ts';
import { BUSINESS_OPERATION_EVENTS } from '#shared/tracking-events/resources.ts';
import { classifySkillCreationTaskFailure, type TaskFailure } from './failure-classes.ts';
import {
  buildChatTaskFailureEvent,
  buildChatTaskTrackingContext,
  buildRecruitmentTaskResultEvent,
  type ChatTaskContext,
} from './task-events.ts';
import type { AgentToolCallTrackingService, UsedResource } from './tool-call-tracking.ts';
import { classifyToolCall, extractToolArtifactPaths, type ToolCall } from './tool-calls.ts';
import type { AiTurnReporter } from './turn-reporter.ts';

interface Deps {
  extensions: Pick<ChatSessions['extensions'], 'scopes' | 'consumers'>;
  /** Returns whether anybody receives the events. */
  isReported: () => boolean;
  track: (event: TrackingEvent) => void;
  tracking: () => AgentToolCallTrackingService;
  getReporter: () => AiTurnReporter;
  describeContext: (turn: RunningTurn, params: TurnInputParams | undefined) => ChatTaskContext;
  /** Returns the workbench on which the turn runs, if any. */
  describeKit: (turn: RunningTurn) => UsedResource | undefined;
  describeResource: (
    call: ToolCall,
    turn: RunningTurn,
  ) => { alias: string; resource: UsedResource; parent?: UsedResource } | undefined;
}

interface FollowedTurn {
  params: TurnInputParams | undefined;
  /** Set with the first event, when the engine's session is known. */
  isStarted: boolean;
  calls: Map<string, ToolCall>;
  apiError?: SessionEventOf<'api-error'>;
}

/** Reports what each turn has used and how it has ended, until disposed. */
export function followTurnUsage(deps: Deps): Dispose {
  const followed = new WeakMap<RunningTurn, FollowedTurn>();
  const registrations = [
    deps.extensions.scopes.register((turn, params) => {
      if (!deps.isReported()) return () => {};
      const entry: FollowedTurn = { params, isStarted: false, calls: new Map() };
      followed.set(turn, entry);
      return () => {
        start(deps, turn, entry);
        finish(deps, turn, entry);
      };
    }),
    deps.extensions.consumers.register({
      onEvent(turn, event) {
        const entry = followed.get(turn);
        if (!entry) return;
        start(deps, turn, entry);
        follow(deps, turn, entry, event);
      },
    }),
  ];
  return () => disposeAll(registrations);
}

function start(deps: Deps, turn: RunningTurn, entry: FollowedTurn): void {
  if (entry.isStarted) return;
  entry.isStarted = true;
  const { hostTurnId: turnId, policy, source } = turn;
  const context = deps.describeContext(turn, entry.params);
  const { sessionId = '', userId, orgId, sessionAppModeId } = context;
  deps.track({
    event_type: CHAT_EVENTS.TASK_START,
    ...buildChatTaskTrackingContext(context),
    entry_source: source,
  });
  if (entry.params?.userMessageMetadata?.skillCreation) {
    const { SKILL_CREATE_START } = BUSINESS_OPERATION_EVENTS;
    deps.track({ event_type: SKILL_CREATE_START, ...buildChatTaskTrackingContext(context) });
  }
  const tracking = deps.tracking();
  tracking.start({
    turnId,
    sessionId,
    // The tools are classified by their names, which hold those of their connectors.
    mcpToolNames: [],
    mcpToolIdentitySnapshot: [],
    resourceIdentity: { ...(userId && { user_id: userId }), ...(orgId && { org_id: orgId }) },
    executionEnv: policy.executionEnvironment,
    entrySource: source,
    eligible: policy.requester === 'owner' || policy.requester === 'schedule',
    sessionAppModeId,
  });
  const kit = deps.describeKit(turn);
  const aliases = kit ? [kit.resource_id] : [];
  if (kit) tracking.setResourceBindings(turnId, [{ aliases, resource: kit }]);
  tracking.recordTaskResources(turnId, aliases, policy.hasMemory === true);
}

function follow(deps: Deps, turn: RunningTurn, entry: FollowedTurn, event: SessionEvent): void {
  const { hostTurnId: turnId } = turn;
  const tracking = deps.tracking();
  if (event.type === 'tool-input-available') {
    const { toolCallId, toolName: name, input } = event;
    const call = { name, input };
    if (entry.calls.has(toolCallId)) return;
    entry.calls.set(toolCallId, call);
    const used = deps.describeResource(call, turn);
    if (used) {
      const { alias, ...binding } = used;
      tracking.setResourceBindings(turnId, [{ aliases: [alias], ...binding }]);
    }
    tracking.callRequested(turnId, toolCallId, call);
  } else if (event.type === 'permission-result') {
    if (!event.approved) tracking.callDenied(turnId, event.toolUseId);
  } else if (event.type === 'message-metadata') {
    const { isWaitingForUser } = event.messageMetadata;
    if (typeof isWaitingForUser === 'boolean') tracking.callsHeld(turnId, isWaitingForUser);
  } else if (event.type === 'tool-output-available' || event.type === 'tool-output-error') {
    tracking.callFinished(turnId, event.toolCallId, event.type === 'tool-output-error');
  } else if (event.type === 'api-error') {
    entry.apiError ??= event;
  }
}

function finish(deps: Deps, turn: RunningTurn, entry: FollowedTurn): void {
  const { track, tracking, getReporter, describeContext } = deps;
  const { hostTurnId: turnId, finalStatus, failure, stopped, startedAt, lastRetry } = turn;
  const { params, apiError, calls } = entry;
  if (stopped?.isByUser) tracking().userStopped(turnId);
  tracking().finish(turnId);

  const context = describeContext(turn, params);
  const fields = buildChatTaskTrackingContext(context);
  if (finalStatus === 'completed' || finalStatus === 'failed') {
    const isFailed = finalStatus === 'failed';
    const cause: TaskFailure = {
      errorType: apiError?.errorKey ?? 'unknown',
      error: failure,
      failurePath: turn.route ? 'task_execution' : 'initialization',
      terminalFailure: apiError,
    };
    const event = isFailed
      ? buildChatTaskFailureEvent({
          context,
          failure: cause,
          ...(lastRetry && {
            retryCount: lastRetry.nextAttempt - 1,
            isRetryExhausted: lastRetry.nextAttempt === lastRetry.maxAttempts,
          }),
        })
      : { event_type: CHAT_EVENTS.TASK_COMPLETE, ...fields, result: 'success' };
    track(event);
    if (params?.userMessageMetadata?.skillCreation) {
      track({
        event_type: BUSINESS_OPERATION_EVENTS.SKILL_CREATE_RESULT,
        ...fields,
        result: isFailed ? 'failure' : 'success',
        ...(isFailed && classifySkillCreationTaskFailure(cause)),
      });
    }
    const result = buildRecruitmentTaskResultEvent(event, params?.workbenchSubmission);
    if (result) track(result);
  }
  const classified = Array.from(calls.values(), classifyToolCall);
  const names = (type: string): string[] => [
    ...new Set(
      classified.flatMap((call) =>
        call.calls.flatMap((used) => (used.type === type ? [used.name] : [])),
      ),
    ),
  ];
  getReporter().report({
    context: fields,
    status: finalStatus,
    durationMs: Date.now() - startedAt.getTime(),
    tokens: turn.usage,
    skills: names('skill'),
    plugins: [...new Set(classified.flatMap(({ pluginNames }) => pluginNames))],
    connectors: names('connector'),
    toolCallCount: calls.size,
    artifactCount: new Set(Array.from(calls.values()).flatMap(extractToolArtifactPaths)).size,
  });
}
