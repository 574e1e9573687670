import type { CallToolResult } from '@modelcontextprotocol/server';
import * as z from 'zod';
import { getChatRow, getSubChatById } from '#main/lib/data/chats/read-chats.ts';
import type { BuiltinTool } from '#main/lib/host-tools/registry/builtin-tool-registry.ts';
import { notGuests } from '#main/lib/host-tools/registry/tool-declaration.ts';
import type { HostToolCall } from '#main/lib/host-tools/registry/host-tool-call.ts';
import { isRecord } from '#shared/json.ts';
import { type ScheduledTask, taskDefinitionSchema } from '#shared/scheduled-tasks/records.ts';
import type { CronService } from '../cron-service.ts';
import { listScheduledTasks } from '../run-logs.ts';
import { getCronCreationNotice, type PeakNoticeDeps } from './peak-hours.ts';

export const cronToolName = 'nuvikwork_cron_manage_job';

type Caller = Pick<HostToolCall, 'chatId' | 'subChatId'>;

interface Deps extends PeakNoticeDeps {
  getService: () => CronService;
  /** Handles the requests for cloud schedules and automations. Without it, only local tasks exist. */
  handleCloud?: (input: Record<string, unknown>, call: HostToolCall) => Promise<unknown>;
  /** Returns why the tool is closed, if it is. Agents then do not see it. */
  findRestriction: () => Error | undefined;
  /** Returns whether the agent reaches only the tasks of its conversation's project. */
  isScopedToProject: () => boolean;
  now: () => number;
}

const inputSchema = z.object({
  action: z.enum(['list', 'add', 'update', 'remove', 'run', 'runs']),
  location: z
    .enum(['local', 'cloud', 'all'])
    .optional()
    .describe('"all" only lists. The default is "local".'),
  taskId: z.string().optional(),
  job: taskDefinitionSchema.optional().describe('The new task, for "add".'),
  patch: taskDefinitionSchema.partial().extend({ enabled: z.boolean().optional() }).optional(),
});

type Input = z.infer<typeof inputSchema>;

/** Creates the tool with which the agent manages the user's scheduled tasks. */
export function createCronTool(deps: Deps): BuiltinTool {
  return {
    name: cronToolName,
    title: 'manageSchedules',
    icon: 'clock',
    subject: ({ job, taskId }) =>
      isRecord(job) ? job.name : taskId && listScheduledTasks(String(taskId))[0]?.name,
    audience: notGuests,
    needsApproval: true,
    description:
      'Creates, changes, lists, runs and removes scheduled tasks. Each run is a new conversation that gets only ' +
      'the message in its payload, so write that message to stand alone.',
    inputSchema: z.toJSONSchema(inputSchema) as BuiltinTool['inputSchema'],
    isVisible: () => !deps.findRestriction(),
    run: (input, call) => handleCron(input, call, deps),
  };
}

async function handleCron(
  input: Record<string, unknown>,
  call: HostToolCall,
  deps: Deps,
): Promise<CallToolResult> {
  const restriction = deps.findRestriction();
  if (restriction) throw restriction;
  if ([input.job, input.patch].some((value) => isRecord(value) && 'location' in value)) {
    return refuse(
      'INVALID_ARGUMENT: use top-level location=cloud or location=local, not job.location or patch.location.',
    );
  }
  const { location = 'local' } = input;
  if (location === 'all') {
    const cloud = await deps.handleCloud?.({ action: 'list' }, call);
    return answer({ success: true, local: listReachableTasks(call, deps), cloud });
  }
  if (location === 'cloud') {
    if (!deps.handleCloud) return refuse('Cloud schedules are not available. Use location=local.');
    return answer(await deps.handleCloud(input, call));
  }
  if (location !== 'local') return refuse('INVALID_ARGUMENT');
  const parsed = inputSchema.safeParse(input);
  if (!parsed.success) return refuse(`INVALID_ARGUMENT: ${z.prettifyError(parsed.error)}`);
  return handleLocal(parsed.data, call, deps);
}

async function handleLocal(
  { action, taskId, job, patch }: Input,
  call: Caller,
  deps: Deps,
): Promise<CallToolResult> {
  const service = deps.getService();
  const namesProject = [job, patch].some((value) => value?.localProjectId !== undefined);
  if (namesProject && deps.isScopedToProject()) {
    return refuse(
      'INVALID_ARGUMENT: tasks stay in the current project, so leave out localProjectId.',
    );
  }
  if (action === 'list') return answer({ success: true, tasks: listReachableTasks(call, deps) });
  if (action === 'add') {
    if (!job) return refuse('INVALID_ARGUMENT: job is required.');
    const source = { sourceChatId: call.chatId, sourceSubChatId: call.subChatId };
    const task = await service.createTask(
      { localProjectId: queryCallerProjectId(call), ...job },
      source,
    );
    return answer({
      success: true,
      task,
      notice: getCronCreationNotice(job.schedule, deps.now(), deps),
    });
  }
  if (!taskId) return refuse('INVALID_ARGUMENT: taskId is required.');
  if (deps.isScopedToProject() && !listReachableTasks(call, deps).some(({ id }) => id === taskId)) {
    return refuse('Task not found');
  }
  switch (action) {
    case 'update':
      return answer({ success: true, task: await applyPatch(taskId, patch ?? {}, service) });
    case 'remove':
      service.deleteTask(taskId);
      return answer({ success: true, taskId });
    case 'run': {
      const result = service.runNow(taskId, 'manual', { callerSourceChatId: call.chatId });
      return result.success ? answer({ ...result, taskId }) : refuse(result.reason);
    }
    case 'runs':
      return answer({ success: true, runs: service.getRunLogs(taskId, 20, 0) });
  }
}

async function applyPatch(
  id: string,
  { enabled, ...patch }: NonNullable<Input['patch']>,
  service: CronService,
) {
  const task = service.getTask(id);
  if (Object.keys(patch).length > 0) {
    const definition = { ...task, ...patch, payload: { ...task.payload, ...patch.payload } };
    await service.updateTask(id, taskDefinitionSchema.parse(definition));
  }
  return enabled === undefined ? service.getTask(id) : service.toggleEnabled(id, enabled);
}

function listReachableTasks(call: Caller, { isScopedToProject }: Deps): ScheduledTask[] {
  const tasks = listScheduledTasks();
  if (!isScopedToProject()) return tasks;
  const projectId = queryCallerProjectId(call) ?? null;
  return tasks.filter(({ localProjectId }) => localProjectId === projectId);
}

function queryCallerProjectId({ chatId, subChatId }: Caller): string | undefined {
  const projectOf = (id: string | undefined) => (id ? getChatRow(id)?.localProjectId : undefined);
  return projectOf(getSubChatById(subChatId)?.chatId) ?? projectOf(chatId) ?? undefined;
}

function answer(result: unknown): CallToolResult {
  return { content: [{ type: 'text', text: JSON.stringify(result) }] };
}

function refuse(text: string): CallToolResult {
  return { content: [{ type: 'text', text }], isError: true };
}
