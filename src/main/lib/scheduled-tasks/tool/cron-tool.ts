import type { CallToolResult } from '@modelcontextprotocol/server';
import * as z from 'zod';
import { isOwnKeyModelKey } from '#main/lib/agent-engines/models/custom-model-source.ts';
import {
  getCurrentSessionNamespace,
  withSessionNamespace,
} from '#main/lib/data/chats/core/session-namespace.ts';
import type { Synchronous } from '#main/lib/data/db/synchronous-override.ts';
import {
  findCallerNamespace,
  getChatRow,
  getSubChatById,
} from '#main/lib/data/chats/read-chats.ts';
import { t } from '#main/lib/desktop/language.ts';
import {
  type BuiltinTool,
  defineBuiltinTool,
} from '#main/lib/host-tools/registry/builtin-tool-registry.ts';
import type { HostToolCall } from '#main/lib/host-tools/registry/host-tool-call.ts';
import type { CallConfirmation } from '#main/lib/host-tools/registry/self-confirming-tools.ts';
import { errorResult, textResult } from '#main/lib/host-tools/registry/tool-results.ts';
import { resolveJudgedPath } from '#platform/system/judged-path.ts';
import { CodedError, errorCode } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import { createTranslator, type TextKey } from '#shared/locale/translate.ts';
import {
  agreedAccessSchema,
  type RunRow,
  type ScheduledTask,
  type UserTaskDefinition,
  userTaskDefinitionSchema,
} from '#shared/scheduled-tasks/records.ts';
import { type Schedule, scheduleSchema } from '#shared/scheduled-tasks/schedule.ts';
import type { CronService } from '../cron-service.ts';
import { listScheduledTasks } from '../run-logs.ts';
import { showTime } from '#shared/scheduled-tasks/show-time.ts';
import { describeEnd, describeTask } from './describe-task.ts';
import { getCronCreationNotice, type PeakNoticeDeps } from './peak-hours.ts';

export const cronToolName = 'nuvikwork_cron_manage_job';

type Caller = Pick<HostToolCall, 'chatId' | 'subChatId'>;

interface Deps extends PeakNoticeDeps {
  getService: () => CronService;
  /** Shows a change to the user. Returns the refusal for the agent, if they refuse. */
  confirm: (call: HostToolCall, request: CallConfirmation) => Promise<string | undefined>;
  /** Handles the requests for cloud schedules and automations. Without it, only local tasks exist. */
  handleCloud?: (input: Pick<Input, 'action'>, call: HostToolCall) => Promise<unknown>;
  /** Returns whether the agent reaches only the tasks of its conversation's project. */
  isScopedToProject: () => boolean;
  now: () => number;
}

/** Takes a time, or a cron expression, that stands there by itself. */
function readSchedule(given: unknown): unknown {
  if (typeof given !== 'string') return given;
  return /^\d{4}-/.test(given) ? { kind: 'at', at: given } : { kind: 'cron', expr: given };
}

const jobSchema = z.strictObject({
  name: z.string().trim().min(1).max(200).describe('A short title'),
  schedule: z.preprocess(readSchedule, scheduleSchema),
  payload: z.strictObject({
    message: z
      .string()
      .trim()
      .min(1)
      .describe(
        'A complete request: each run knows only this and what the run before it reported. For a reminder, what the user is to be told',
      ),
    cwd: z
      .string()
      .optional()
      .describe('The folder to work in, "." for this one. Default: a new one each time'),
    model: z.string().min(1).optional().describe('Only if the user has named one'),
  }),
  access: z
    .enum(['ask', ...agreedAccessSchema.options])
    .optional()
    .describe(
      'What runs may do unasked. "folder" (default): change files in their folder, run sandboxed commands, read web pages. "full": also read mail and other connectors. "ask": nothing',
    ),
});

const changeSchema = jobSchema.partial().extend({
  payload: jobSchema.shape.payload.partial().optional(),
  enabled: z.boolean().optional().describe('False pauses the task'),
});

const shownSchema = z.object({
  action: z.enum(['list', 'add', 'update', 'remove', 'run', 'runs']),
  taskId: z.string().optional().describe('For all but "list" and "add"'),
  job: changeSchema
    .optional()
    .describe('For "add": name, schedule and payload. For "update": what changes'),
});

/** A change can also stand in `patch`. */
const inputSchema = shownSchema.extend({
  patch: changeSchema.optional(),
  location: z.enum(['local', 'cloud', 'all']).default('local'),
});

type Input = z.infer<typeof inputSchema>;

/** Creates the tool with which the agent manages the user's scheduled tasks. The user sees and approves each change. */
export function createCronTool(deps: Deps): BuiltinTool {
  return defineBuiltinTool({
    name: cronToolName,
    title: ({ action }) => (action === 'add' ? 'scheduleTask' : 'manageSchedules'),
    icon: 'clock',
    subject: ({ job, taskId }) =>
      isRecord(job) ? job.name : typeof taskId === 'string' && listScheduledTasks(taskId)[0]?.name,
    // A run that could schedule further runs might multiply without anybody watching.
    audience: ['owner'],
    isForMainAgent: true,
    needsApproval: ({ action }) => action !== 'list' && action !== 'runs',
    description:
      'Has you do something later: once, such as a reminder tomorrow at 9, or repeatedly, such as a report every Monday. ' +
      'Call it as soon as you know what and when: the user sees the whole task and approves it then. ' +
      'Tasks run only while the application is open: say so.',
    input: inputSchema,
    shownInput: shownSchema,
    run: (input, call) => handleCron(input, call, deps),
  });
}

async function handleCron(input: Input, call: HostToolCall, deps: Deps): Promise<CallToolResult> {
  const { location } = input;
  if (location === 'all') {
    const cloud = await deps.handleCloud?.({ action: 'list' }, call);
    return answer({
      local: listReachableTasks(call, deps.getService(), deps).map(showTask),
      cloud,
    });
  }
  if (location === 'cloud') {
    if (!deps.handleCloud) {
      return errorResult('Cloud schedules are not available. Use location=local.');
    }
    return answer((await deps.handleCloud(input, call)) as object);
  }
  try {
    return await handleLocal(input, call, deps);
  } catch (error) {
    const problem = explain(error);
    if (!problem) throw error;
    return errorResult(problem);
  }
}

/** Says what the agent can mend. */
function explain(error: unknown): string | undefined {
  const code = errorCode(error);
  if (code === 'WORKSPACE_UNAVAILABLE') {
    return 'There is no such folder. Leave out "cwd", or name one that exists.';
  }
  if (code === 'CRON_TASK_NOT_FOUND') return 'There is no such task. "list" shows all.';
  if (code !== 'CRON_SCHEDULE_INVALID') return undefined;
  const reason = error instanceof CodedError && error.trpcDetails?.reason;
  const english = createTranslator('en');
  const key = `cron.problem.${reason || 'expression'}`;
  return english.has(key) ? english(key as TextKey) : undefined;
}

/** Shows a change to the user. Returns the refusal, if they refuse. */
type Confirm = (
  change: keyof typeof changes,
  name: string,
  definition: UserTaskDefinition & { enabled?: boolean },
  previous?: ScheduledTask,
) => ReturnType<Deps['confirm']>;

async function addTask(
  input: Input,
  call: HostToolCall,
  {
    service,
    namespace,
    confirm,
    deps,
  }: { deps: Deps; service: ReturnType<Deps['getService']>; namespace: string; confirm: Confirm },
): Promise<CallToolResult> {
  const { data: job, error } = jobSchema.safeParse(input.job);
  if (!job) return errorResult(`INVALID_ARGUMENT: job: ${z.prettifyError(error)}`);
  const { access = 'folder', ...rest } = job;
  const definition: UserTaskDefinition = {
    ...rest,
    schedule: toStored(job.schedule),
    payload: await withFolder(job.payload, call),
    localProjectId: queryCallerProjectId(call),
    agreedAccess: access === 'ask' ? null : access,
  };
  await service.checkDefinition(definition, namespace);
  const refusal = await confirm('add', job.name, definition);
  if (refusal) return errorResult(refusal);
  const { chatId: sourceChatId, subChatId: sourceSubChatId } = call;
  const source = { sourceChatId, sourceSubChatId, sessionNamespace: namespace };
  const task = await service.createTask(definition, source);
  // The user's own model server has no queue.
  const notice = isOwnKeyModelKey(task.payload.model)
    ? undefined
    : getCronCreationNotice(job.schedule, deps.now(), deps);
  return answer({ task: showTask(task), notice });
}

async function handleLocal(input: Input, call: HostToolCall, deps: Deps): Promise<CallToolResult> {
  const { action, taskId } = input;
  const service = deps.getService();
  const namespace = findCallerNamespace(call) ?? getCurrentSessionNamespace();
  const within = <Result>(work: () => Synchronous<Result>) => withSessionNamespace(namespace, work);
  const confirm: Confirm = (change, name, definition, previous) => {
    const title = t(changes[change], { name });
    const isEnding = change === 'pause' || change === 'remove';
    const surfaceDetails = isEnding
      ? describeEnd(title, definition)
      : describeTask(title, definition, { taskDirectory: call.cwd, previous });
    // Whoever may read the owner's mail unasked is decided at the computer. To stop that is possible from anywhere.
    const isWindowOnly = definition.agreedAccess === 'full' && !isEnding;
    return deps.confirm(call, { toolName: cronToolName, input, surfaceDetails, isWindowOnly });
  };
  const reachable = within(() => listReachableTasks(call, service, deps));
  if (action === 'list') return answer({ tasks: reachable.map(showTask) });
  if (action === 'add') {
    return addTask(input, call, { deps, service, namespace, confirm });
  }
  if (!taskId) return errorResult('INVALID_ARGUMENT: taskId is required.');
  const task = reachable.find(({ id }) => id === taskId);
  if (!task) throw new CodedError('CRON_TASK_NOT_FOUND');
  if (action === 'runs') {
    return answer({ runs: within(() => service.getRunLogs(taskId, 20, 0)).map(showRun) });
  }
  // Nothing else changes a task, so the card shows it as it is.
  const patch = (action === 'update' && (input.patch ?? input.job)) || {};
  const { enabled, access = task.agreedAccess ?? 'ask', payload, ...others } = patch;
  const definition = userTaskDefinitionSchema.parse({
    ...task,
    ...others,
    ...(others.schedule && { schedule: toStored(others.schedule) }),
    payload: await withFolder({ ...task.payload, ...payload }, call),
    agreedAccess: access === 'ask' ? null : access,
  });
  const isEdited = access !== (task.agreedAccess ?? 'ask') || payload || Object.keys(others).length;
  if (action === 'update' && !isEdited && enabled === undefined) {
    return errorResult('INVALID_ARGUMENT: "job" says what changes.');
  }
  if (isEdited) await service.checkDefinition(definition, namespace);
  const toggle = enabled ? 'resume' : 'pause';
  const change = enabled !== undefined && !isEdited ? toggle : action;
  const isApproved = action === 'run' && task.enabled;
  const refusal =
    !isApproved && (await confirm(change, task.name, { ...definition, enabled }, task));
  if (refusal) return errorResult(refusal);
  if (action === 'remove') {
    within(() => service.deleteTask(taskId));
    return answer({ taskId });
  }
  if (action === 'run') {
    const options = { callerSourceChatId: call.chatId };
    const result = within(() => service.runNow(taskId, 'manual', options));
    return result.success ? answer({ taskId }) : errorResult(result.reason);
  }
  if (isEdited) await service.updateTask(taskId, definition, task.taskRevision, namespace);
  if (enabled !== undefined) within(() => service.toggleEnabled(taskId, enabled, namespace));
  return answer({ task: showTask(within(() => service.getTask(taskId))) });
}

/** The titles of the approvals. */
const changes = {
  add: 'cron.confirm.add',
  update: 'cron.confirm.update',
  pause: 'cron.confirm.pause',
  resume: 'cron.confirm.resume',
  remove: 'cron.confirm.remove',
  run: 'cron.confirm.run',
} as const;

/** The agent writes the user's local time, which must not move with the computer to another zone. */
function toStored(schedule: Schedule): Schedule {
  if (schedule.kind !== 'at') return schedule;
  // The language would read a date alone as UTC, which can be the day before.
  const time = /^\d{4}-\d\d-\d\d$/.test(schedule.at) ? `${schedule.at}T09:00` : schedule.at;
  const at: string | null = new Date(time).toJSON();
  return at ? { kind: 'at', at } : schedule;
}

/** The user sees the real folder, wherever a link that the agent has made may lead. */
async function withFolder<Payload extends { cwd?: string }>(
  payload: Payload,
  { cwd: taskFolder }: Pick<HostToolCall, 'cwd'>,
): Promise<Payload> {
  const { cwd } = payload;
  return cwd ? { ...payload, cwd: await resolveJudgedPath(cwd, taskFolder) } : payload;
}

function listReachableTasks(
  call: Caller,
  service: CronService,
  { isScopedToProject }: Deps,
): ScheduledTask[] {
  const tasks = service.listTasks();
  if (!isScopedToProject()) return tasks;
  const projectId = queryCallerProjectId(call) ?? null;
  return tasks.filter(({ localProjectId }) => localProjectId === projectId);
}

function queryCallerProjectId({ chatId, subChatId }: Caller): string | undefined {
  const projectOf = (id: string | undefined) => (id ? getChatRow(id)?.localProjectId : undefined);
  return projectOf(getSubChatById(subChatId)?.chatId) ?? projectOf(chatId) ?? undefined;
}

/** Leaves out what only pages need. */
function showTask(task: ScheduledTask) {
  const { id, name, enabled, schedule, payload, agreedAccess, nextRunAt, lastRun } = task;
  return {
    id,
    name,
    enabled,
    schedule,
    message: payload.message,
    cwd: payload.cwd,
    access: agreedAccess ?? 'ask',
    nextRun: showTime(nextRunAt),
    lastRun: lastRun && { status: lastRun.status, at: showTime(lastRun.runAt) },
  };
}

function showRun({ runAt, status, error, chatId, missedCount }: RunRow) {
  return { at: showTime(runAt), status, error, chatId, ...(missedCount && { missedCount }) };
}

function answer(result: object): CallToolResult {
  return textResult(JSON.stringify({ success: true, ...result }));
}
