import type { TurnExtensions } from '#main/lib/chat-sessions/turns/turn-extensions.ts';
import { unattendedApprovalTimeoutMs } from '#main/lib/chat-sessions/turns/turn-policies.ts';
import type { TaskExecutor, TaskRun } from '#main/lib/scheduled-tasks/engine/task-runs.ts';
import { requireCronPayload } from '#main/lib/scheduled-tasks/payload.ts';
import type { RunResult } from '#main/lib/scheduled-tasks/task-repository.ts';
import { cronToolName } from '#main/lib/scheduled-tasks/tool/cron-tool.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import type { AppScope } from '#shared/apps/installed-apps.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { scheduledRunReminder } from '#shared/chat-session/scheduled-run.ts';
import { errorMessage, hasErrorCode } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { builtinToolPrefix } from '#shared/mcp/tool-names.ts';
import type { NewAgentConversations } from '../presentation/new-conversations.ts';
import type { AgentBinding } from '../response-model.ts';
import type { AgentResponseContext } from '../responses/response-access.ts';
import type { AgentResponseService } from '../responses/response-service.ts';
import { createRunRequestId } from './run-history.ts';

const runtimeInstanceId = 'scheduled-tasks';

interface Deps {
  readonly isInstalled: (app: AppScope) => boolean;
  readonly openAgents: () => {
    readonly newConversations: Pick<NewAgentConversations, 'open'>;
    readonly responses: Pick<AgentResponseService, 'create' | 'cancel' | 'retrieve' | 'stream'>;
    /** Who owns the responses of the identity's applications. */
    readonly principal: AgentBinding['principal'];
  };
  readonly log: Pick<CategoryLogger, 'warn'>;
}

/** Returns whether a request comes from a scheduled run, which needs no worker. */
export function isScheduledRunBinding(binding: Pick<AgentBinding, 'runtimeInstanceId'>): boolean {
  return binding.runtimeInstanceId === runtimeInstanceId;
}

/**
 * Carries out the tasks that applications have scheduled. Each run is a response of the application's agent, in a session
 * of its own, so that the application can read what came of it.
 */
export class ScheduledAgentRuns {
  readonly #deps: Deps;
  /** The conversations of the runs in progress. */
  readonly #running = new Set<string>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Has scheduled runs do without the user, who may be away, and keeps them from scheduling further runs. */
  register({ policies, prepareHooks }: Pick<TurnExtensions, 'policies' | 'prepareHooks'>): Dispose {
    const disposals = [
      policies.register((policy, { subChatId }) => {
        if (!this.#running.has(subChatId)) return policy;
        const disallowedTools = [...policy.disallowedTools, builtinToolPrefix + cronToolName];
        const approvals = { ...policy.approvals, timeoutMs: unattendedApprovalTimeoutMs };
        return { ...policy, disallowedTools, approvals };
      }),
      prepareHooks.register(async ({ subChatId }) =>
        this.#running.has(subChatId) ? { reminderText: scheduledRunReminder } : {},
      ),
    ];
    return () => disposeAll(disposals);
  }

  readonly execute: TaskExecutor = async (run) => {
    const { task, runId, signal } = run;
    const { message, application } = requireCronPayload(task);
    if (!application || !this.#deps.isInstalled(application)) {
      throw new AgentCapabilityError('CAPABILITY_UNAVAILABLE', 'The application is not available');
    }
    const { appId } = application;
    run.tracking.preparation('workspace');
    const clientRequestId = createRunRequestId(runId);
    const { newConversations, responses, principal } = this.#deps.openAgents();
    const { session, ...target } = await newConversations.open(appId, {
      clientRequestId,
      startedBy: 'schedule',
      title: task.name,
    });
    run.tasks.linkRun(runId, target);
    run.onLinked();
    signal.throwIfAborted();
    const binding = { appId, runtimeInstanceId, generation: 0, principal };
    const context = {
      binding,
      agent: { ...session.agent, scope: binding },
      appSessionId: session.id,
    };
    const stopObserving = run.tracking.observe(target.chatId, target.subChatId);
    this.#running.add(target.subChatId);
    try {
      const result = await this.#ask(run, responses, context, { clientRequestId, input: message });
      if (result !== 'interrupted') return result;
      const error = this.#deps.isInstalled(application) ? 'app_restart' : 'CAPABILITY_UNAVAILABLE';
      return { status: 'error', error };
    } finally {
      this.#running.delete(target.subChatId);
      stopObserving();
    }
  };

  async #ask(
    { signal }: TaskRun,
    responses: ReturnType<Deps['openAgents']>['responses'],
    context: AgentResponseContext,
    request: object,
  ): Promise<RunResult | 'interrupted'> {
    const { id } = await responses.create(context, request);
    const interrupt = (): void => {
      // At quit, the response ends with its turn, which goes by another reason than a stop by the user.
      if (signal.reason === 'app_restart') return;
      const stop = { clientRequestId: 'scheduled-run:interrupted' };
      responses.cancel(context, id, stop).catch((error: unknown) => {
        this.#deps.log.warn('Failed to stop a scheduled run', { error: errorMessage(error) });
      });
    };
    if (signal.aborted) interrupt();
    else signal.addEventListener('abort', interrupt);
    try {
      const events = responses.stream(context, id, {})[Symbol.asyncIterator]();
      while (!(await events.next()).done);
      const { status, error } = responses.retrieve(context, id);
      if (status === 'completed') return { status: 'ok' };
      if (status === 'incomplete') return 'interrupted';
      return { status: 'error', error: (status === 'failed' && error?.message) || 'cancelled' };
    } catch (error) {
      // The applications end before the scheduler.
      if (hasErrorCode(error, 'RUNTIME_UNAVAILABLE')) return 'interrupted';
      throw error;
    }
  }
}
