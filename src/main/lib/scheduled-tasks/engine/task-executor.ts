import { getChatIdentityScope, waitForChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { ChatCreation } from '#main/lib/chat-sessions/lifecycle/chat-creation.ts';
import { neutralizeHostTags } from '#main/lib/chat-sessions/prompt/host-tags.ts';
import type { TurnOutcome } from '#main/lib/chat-sessions/turns/turn-outcomes.ts';
import type { TurnRequest, TurnSubmitter } from '#main/lib/chat-sessions/queue/turn-submitter.ts';
import { isCronChat } from '#main/lib/data/chats/core/chat-fields.ts';
import { ChatFields } from '#main/lib/data/chats/core/define-chat-field.ts';
import { createRecordId } from '#main/lib/data/db/columns.ts';
import { getApiErrorTranslation } from '#main/lib/texts/api-error-translation.ts';
import { scheduledRunReminder } from '#shared/chat-session/scheduled-run.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { readModelExecutionRouteV2 } from '#shared/models/session-route.ts';
import { resolveCronExecutionTarget } from '../execution-target.ts';
import {
  commitCronHarnessChange,
  type CronModels,
  type CronPayload,
  normalizeBase64Data,
  requireCronPayload,
} from '../payload.ts';
import type { RunResult, TaskRow } from '../task-repository.ts';
import { describeLastRun } from './last-run.ts';
import type { TaskExecutor, TaskRun } from './task-runs.ts';

interface Deps {
  models: Pick<CronModels, 'resolveRun'>;
  creation: Pick<ChatCreation, 'createChat'>;
  submitter: TurnSubmitter;
  /** Lets the turns of a conversation do unasked what the user has agreed to for the task and its folder, until disposed. */
  applyAccess: (subChatId: string, task: TaskRow, folder: string | undefined) => Dispose;
  /** Verifies the account first where the deployment needs that. It never rejects. */
  prepareAccount: (taskId: string) => Promise<void>;
  log: CategoryLogger;
}

/** Creates the executor that carries a run out as the first turn of a new chat. */
export function createTaskExecutor(deps: Deps): TaskExecutor {
  return async (run) => {
    const { task, signal, tracking } = run;
    const payload = requireCronPayload(task);
    await deps.prepareAccount(task.id);
    const { projectId, cwd, ...target } = await openChat(run, payload, deps);
    signal.throwIfAborted();
    const stopObserving = tracking.observe(target.chatId, target.subChatId);
    // The folder can have become a link since, so what counts is where the run works.
    const endAccess = deps.applyAccess(target.subChatId, { ...task, projectId }, cwd);
    try {
      const turn = await deps.submitter.submit({ ...target, ...toTurnRequest(task.id, payload) });
      const interrupt = (): void => {
        // At quit the chat sessions interrupt the turn themselves, and keep it apart from a stop by the user.
        if (signal.reason === 'app_restart') return;
        turn.cancel().catch((error: unknown) => {
          deps.log.warn('Cron interruption awaits confirmed shutdown', {
            error: errorMessage(error),
          });
        });
      };
      if (signal.aborted) interrupt();
      else signal.addEventListener('abort', interrupt);
      return toRunResult(await turn.outcome);
    } finally {
      endAccess();
      stopObserving();
    }
  };
}

async function openChat(run: TaskRun, payload: CronPayload, { models, creation }: Deps) {
  const { task, tasks, runId, tracking, chatId = createRecordId() } = run;
  const { sessionNamespace, localProjectId } = task;
  tracking.preparation('model');
  const { route, label } = await models.resolveRun(payload);
  await waitForChatIdentityScope(getChatIdentityScope(), run.signal);
  if (readModelExecutionRouteV2(payload.modelExecutionRouteV2)?.harness !== route.harness) {
    // If an edit wins, it has bound a route of its own.
    commitCronHarnessChange(tasks, task, route);
  }
  tracking.preparation('workspace');
  const { cwd, projectId } = await resolveCronExecutionTarget(
    { ...task, cwd: payload.cwd },
    sessionNamespace,
  );
  const target = { chatId, subChatId: createRecordId() };
  await creation.createChat(
    {
      name: task.name,
      prompt: task.name,
      modelLevel: route.modeKey,
      cwd,
      localProjectId: localProjectId ?? undefined,
      sourceChatId: run.callerSourceChatId,
      fields: new ChatFields().set(isCronChat, true),
    },
    {
      resourceIdentity: target,
      sessionNamespace,
      // The link commits with the chat, so that the sidebar never sees a run outside its group.
      checkBeforeCommit: () => tasks.linkRun(runId, { ...target, model: label }),
    },
  );
  run.onLinked();
  return { ...target, projectId, cwd };
}

function toTurnRequest(
  taskId: string,
  { message, images = [] }: CronPayload,
): Omit<TurnRequest, 'chatId' | 'subChatId'> {
  const imageParts = images.map(({ base64Data, mediaType }, index) => ({
    type: 'data-image' as const,
    data: { base64Data: normalizeBase64Data(base64Data, index), mediaType },
  }));
  return {
    source: 'cron',
    prompt: message,
    // A queued input would start again after a crash, although its run has been closed.
    whenBusy: 'reject',
    runtimeReminders: [scheduledRunReminder, neutralizeHostTags(describeLastRun(taskId))],
    userMessageMetadata: { source: 'cron-execution', cronExecution: { taskId } },
    ...(images.length > 0 && {
      userMessageParts: [{ type: 'text', text: message, literal: true }, ...imageParts],
    }),
  };
}

function toRunResult(outcome: TurnOutcome): RunResult {
  if (outcome.type === 'turn.completed') return { status: 'ok' };
  if (outcome.type !== 'turn.failed') return { status: 'error', error: 'cancelled' };
  const { message, descriptor } = outcome.error;
  const key = descriptor?.errorKey;
  // The message of a model service is written for developers, often in another language.
  return {
    status: 'error',
    error: typeof key === 'string' ? getApiErrorTranslation(key).title : message,
  };
}
