import type { CallToolResult } from '@modelcontextprotocol/server';
import * as z from 'zod';
import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { requireChatIdentityScope, requireDataOwner } from '#main/auth/identity/scope.ts';
import { findCallerNamespace, getChatRow } from '#main/lib/data/chats/read-chats.ts';
import type { BuiltinTool } from '#main/lib/host-tools/registry/builtin-tool-registry.ts';
import { everybody, noSubject } from '#main/lib/host-tools/registry/tool-declaration.ts';
import { taskMessageToolName } from '#main/lib/permissions/task-message.ts';
import { textResult } from '#main/lib/host-tools/registry/tool-results.ts';
import { errorMessage } from '#shared/errors.ts';
import { captureIdentityMcpTaskCaller, type TaskCaller } from './task-caller.ts';
import type { McpTaskManager, TaskOutcome } from './task-manager.ts';
import { respondActions } from './task-responses.ts';

type Handler<Input> = (input: Input, caller: TaskCaller) => TaskOutcome | Promise<TaskOutcome>;

/** The value stays as it is, because the approval names the task by it. */
function required(name: string) {
  const error = `Missing required parameter: ${name}`;
  return z.string(error).refine((text) => text.trim() !== '', error);
}

const optionalNumber = z.number().optional().catch(undefined);
const taskSchema = z.object({ chatId: required('chatId') });
const startSchema = z.object({
  prompt: required('prompt').describe(
    'Complete instructions. The task cannot see this conversation',
  ),
  workDirectories: z
    .array(z.string())
    .optional()
    .describe(
      'Which of your own folders it works in, as absolute paths. By default it gets a new folder',
    ),
});
const listSchema = z.object({
  sourceChatId: z.string().optional().describe('Defaults to this task'),
});
const detailSchema = taskSchema.extend({
  limit: optionalNumber,
  offset: optionalNumber.describe('How many of the newest messages to skip'),
  waitSeconds: optionalNumber.describe('Waits up to this long, at most 600, while the task runs'),
});
const sendSchema = taskSchema.extend({ message: required('message') });
const respondSchema = taskSchema.extend({
  action: z.enum(respondActions, `Invalid action. Must be one of: ${respondActions.join(', ')}`),
  message: z.string().optional().describe('The reason for "deny"'),
  answers: z
    .record(z.string(), z.unknown())
    .optional()
    .describe('For "answer": from each question to a text or to {"selectedOptions": [labels]}'),
});

const common = { icon: 'task', audience: everybody, isForMainAgent: true } as const;

export function createTaskTools(manager: McpTaskManager): BuiltinTool[] {
  return [
    {
      ...common,
      name: 'nuvikwork_task_start',
      title: 'startTask',
      subject: ({ prompt }) => prompt,
      link: 'task',
      needsApproval: true,
      description:
        "Starts a separate task, which runs beside this one and appears in the user's sidebar. Use it when the " +
        'user asks for one, or for long work of its own.',
      ...implement(startSchema, ({ prompt, workDirectories = [] }, caller) =>
        manager.startTask(caller, prompt, workDirectories),
      ),
    },
    {
      ...common,
      name: 'nuvikwork_task_list',
      title: 'checkTask',
      subject: noSubject,
      needsApproval: false,
      description: 'Lists the tasks that a task has started, with their status.',
      ...implement(listSchema, ({ sourceChatId }, caller) =>
        manager.listTasks(caller, sourceChatId || caller.chatId),
      ),
    },
    {
      ...common,
      name: 'nuvikwork_task_get',
      title: 'checkTask',
      subject: noSubject,
      needsApproval: false,
      description:
        "Returns a task's status, its answer, what it waits for and its latest messages.",
      ...implement(detailSchema, ({ chatId, ...options }, caller) =>
        manager.getTaskDetail(caller, chatId, options),
      ),
    },
    {
      ...common,
      name: 'nuvikwork_task_cancel',
      title: 'stopTask',
      subject: nameTask,
      needsApproval: true,
      description: 'Stops a running task.',
      ...implement(taskSchema, ({ chatId }, caller) =>
        manager.cancelIdentityMcpTask(caller, chatId),
      ),
    },
    {
      ...common,
      name: taskMessageToolName,
      title: 'messageTask',
      subject: ({ message }) => message,
      link: 'task',
      needsApproval: true,
      description: 'Sends a message to another task. It is queued if that task is busy.',
      ...implement(sendSchema, ({ chatId, message }, caller) =>
        manager.sendMessage(caller, chatId, message),
      ),
    },
    {
      ...common,
      name: 'nuvikwork_task_respond',
      title: 'answerTask',
      subject: nameTask,
      needsApproval: true,
      description:
        'Responds to a waiting task that you have started: "answer" a question; "approve" a call once, "bypass" ' +
        'it for the whole task, or "deny" it; "continue" or "abort" after many steps. What you would have to ' +
        'ask for yourself, only the user can allow.',
      ...implement(respondSchema, ({ chatId, ...reply }, caller) =>
        manager.respondTask(caller, chatId, reply),
      ),
    },
  ];
}

function nameTask({ chatId }: Record<string, unknown>): string | null | undefined {
  return getChatRow(String(chatId))?.name;
}

/** Returns how a tool is called with the arguments of the schema. */
function implement<Input extends Record<string, unknown>>(
  input: z.ZodType<Input>,
  run: Handler<Input>,
): Pick<BuiltinTool, 'input' | 'run'> {
  // The gateway runs a tool only with what its schema has returned.
  return { input, run: taskHandler(run as Handler<Record<string, unknown>>) };
}

/** Identifies the caller, runs the handler and returns its outcome as JSON. Identity failures are thrown. */
function taskHandler(handler: Handler<Record<string, unknown>>): BuiltinTool['run'] {
  return async (input, call) => {
    if (!requireDataOwner()) {
      const sessionNamespace = findCallerNamespace(call);
      if (!sessionNamespace)
        return toResult({ success: false, error: 'The calling task is unknown' });
      const isConfined = call.visibility.requester === 'guest';
      const scope = requireChatIdentityScope();
      const caller = { ...call, scope, sessionNamespace, isConfined, assertCurrent: () => {} };
      return toResult(await runHandler(handler, input, caller));
    }
    const caller = captureIdentityMcpTaskCaller(call);
    const outcome = await runHandler(handler, input, caller);
    caller.assertCurrent();
    return toResult(outcome);
  };
}

async function runHandler(
  handler: Handler<Record<string, unknown>>,
  input: Record<string, unknown>,
  caller: TaskCaller,
): Promise<TaskOutcome> {
  try {
    return await handler(input, caller);
  } catch (error) {
    if (error instanceof LocalIdentityError) throw error;
    return { success: false, error: errorMessage(error) };
  }
}

function toResult(outcome: TaskOutcome): CallToolResult {
  return { ...textResult(JSON.stringify(outcome)), isError: !outcome.success };
}
