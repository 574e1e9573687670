import {
  type CapabilityContext,
  type CapabilityProvider,
  type CapabilityRequest,
  type CapabilityResult,
  type ChangeDescription,
  fail,
  succeed,
} from '#main/lib/capabilities/capability.ts';
import { defineCapability } from '#main/lib/capabilities/define-capability.ts';
import { readCount, readText } from '#main/lib/capabilities/request-params.ts';
import { getChatRow } from '#main/lib/data/chats/read-chats.ts';
import { t } from '#main/lib/desktop/language.ts';
import { describeTaskMessage } from '#main/lib/permissions/task-message.ts';
import { isRecord } from '#shared/json.ts';
import { captureIdentityMcpTaskCaller, type TaskCaller } from './task-caller.ts';
import type { McpTaskManager, TaskOutcome } from './task-manager.ts';
import {
  formatTaskDetailResult,
  formatTaskListResult,
  normalizeAnswers,
  taskStatuses,
} from './task-records.ts';
import { respondActions, type TaskReply } from './task-responses.ts';

interface Deps {
  manager: () => McpTaskManager;
}

type Request = Pick<CapabilityRequest, 'params' | 'pathParams'>;

const MAX_TASK_OFFSET = 100_000;
const DEFAULT_DETAIL_LIMIT = 10;
const MAX_DETAIL_LIMIT = 50;
const operations = 'Supported operations: stop, send_message, respond.';

/** Lets the agent of one task see and steer the user's other tasks. */
export class TaskCapabilities implements CapabilityProvider {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  register(context: CapabilityContext): void {
    const shared = {
      title: 'devizovev-connector.tasks.title',
      owner: 'tasks',
      domain: 'resources',
    } as const;
    context.register(
      defineCapability({
        ...shared,
        pattern: 'nuvikwork.tasks',
        description: 'devizovev-connector.tasks.desc',
        agentHint: 'query: status, sourceChatId, chatType, includeArchived, limit, offset',
        actions: { query: (request) => this.queryTaskOverview(request, captureCaller(request)) },
        examples: { query: '查询正在运行的任务' },
      }),
    );
    context.register(
      defineCapability({
        ...shared,
        pattern: 'nuvikwork.tasks.{chatId}',
        description: 'devizovev-connector.tasks.one.desc',
        agentHint: 'query: limit, offset; execute: operation = stop, send_message or respond',
        describeChange: ({ pathParams: { chatId = '' }, params }) =>
          describeOperation(chatId, params),
        actions: {
          query: (request) => this.queryTaskDetail(request, captureCaller(request)),
          execute: (request) => this.executeTaskOperation(request, captureCaller(request)),
        },
        examples: { query: '查看一个任务的进展', execute: '停止一个任务' },
      }),
    );
  }

  queryTaskOverview({ params = {} }: Request, caller: TaskCaller): CapabilityResult {
    const sourceChatId = readText(params.sourceChatId);
    const limit = readCount(params.limit, { fallback: 50, min: 1, max: 100 });
    const offset = readCount(params.offset, { fallback: 0, max: MAX_TASK_OFFSET });
    const found = this.#deps.manager().listAllTasks(caller, {
      sourceChatId,
      limit,
      offset,
      includeArchived: params.includeArchived !== false,
      status: taskStatuses.find((status) => status === params.status),
      chatType: readText(params.chatType),
    });
    const data = formatTaskListResult(found, { sourceChatId, limit, offset });
    return succeed(`Found ${found.tasks.length} task(s)`, data);
  }

  async queryTaskDetail(
    { params = {}, pathParams }: Request,
    caller: TaskCaller,
  ): Promise<CapabilityResult> {
    const { chatId } = pathParams;
    if (!chatId) return fail('Missing chatId in key path');
    const detail = await this.#deps.manager().getTaskDetail(caller, chatId, {
      limit: readCount(params.limit, {
        fallback: DEFAULT_DETAIL_LIMIT,
        min: 1,
        max: MAX_DETAIL_LIMIT,
      }),
      offset: readCount(params.offset, { fallback: 0, max: MAX_TASK_OFFSET }),
    });
    return succeed(`Task detail loaded: ${chatId}`, formatTaskDetailResult(detail));
  }

  async executeTaskOperation(request: Request, caller: TaskCaller): Promise<CapabilityResult> {
    const { chatId } = request.pathParams;
    if (!chatId) return fail('Missing chatId in key path');
    const operation = request.params?.operation;
    switch (operation) {
      case 'stop': {
        const outcome = await this.#deps.manager().cancelIdentityMcpTask(caller, chatId);
        return toResult(outcome, 'Task cancelled successfully');
      }
      case 'send_message':
        return this.sendTaskMessage(request, chatId, caller);
      case 'respond':
        return this.respondTask(request, chatId, caller);
      default:
        return fail(`Unsupported operation: ${String(operation)}. ${operations}`);
    }
  }

  async sendTaskMessage(
    { params = {} }: Request,
    chatId: string,
    caller: TaskCaller,
  ): Promise<CapabilityResult> {
    const message = readText(params.message);
    if (!message) return fail('Missing message for send_message operation.');
    return toResult(
      await this.#deps.manager().sendMessage(caller, chatId, message),
      'Message sent',
    );
  }

  /** The manager lets an agent respond only to tasks that it has started, and grant only what it may do itself. */
  async respondTask(
    { params = {} }: Request,
    chatId: string,
    caller: TaskCaller,
  ): Promise<CapabilityResult> {
    const action = respondActions.find((known) => known === params.response);
    if (!action) {
      const supported = `Supported responses: ${respondActions.join(', ')}.`;
      return fail(`Missing or invalid response. ${supported}`);
    }
    const reply: TaskReply = { action, message: readText(params.message) };
    if (action === 'answer') {
      if (!isRecord(params.answers)) return fail('Missing answers for AskUser response.');
      reply.answers = await this.#readAnswers(caller, chatId, params.answers);
    }
    return toResult(this.#deps.manager().respondTask(caller, chatId, reply), 'Response sent');
  }

  async #readAnswers(
    caller: TaskCaller,
    chatId: string,
    answers: Record<string, unknown>,
  ): Promise<Record<string, string> | undefined> {
    const { pending } = await this.#deps.manager().getTaskDetail(caller, chatId, { limit: 1 });
    const { questions = [] } = pending.find(({ kind }) => kind === 'question') ?? {};
    return normalizeAnswers(answers, questions);
  }
}

/** Says what would happen to the task. Throws if the operation is unknown. */
function describeOperation(
  chatId: string,
  { operation, message }: Record<string, unknown> = {},
): ChangeDescription {
  const name = getChatRow(chatId)?.name || t('permissions.untitledTask');
  switch (operation) {
    case 'stop':
      return { title: t('permissions.stopTask', { name }), subject: name };
    case 'send_message':
      return describeTaskMessage({ chatId, message }, t);
    case 'respond':
      return { title: t('permissions.answerTask', { name }) };
    default:
      throw new Error(`Unsupported operation. ${operations}`);
  }
}

function captureCaller({ requestContext, signal }: CapabilityRequest): TaskCaller {
  const { sourceChatId: chatId, subChatId } = requestContext;
  return captureIdentityMcpTaskCaller({ chatId, subChatId, signal });
}

function toResult(outcome: TaskOutcome, done: string): CapabilityResult {
  const { success, message, error, ...data } = outcome;
  return success
    ? succeed(typeof message === 'string' ? message : done, data)
    : fail(String(error));
}
