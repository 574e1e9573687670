import type { CallToolResult } from '@modelcontextprotocol/server';
import * as z from 'zod';
import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { requireChatIdentityScope, requireDataOwner } from '#main/auth/identity/scope.ts';
import { findCallerNamespace, getChatRow } from '#main/lib/data/chats/read-chats.ts';
import type { BuiltinTool } from '#main/lib/host-tools/registry/builtin-tool-registry.ts';
import { everybody, noSubject } from '#main/lib/host-tools/registry/tool-declaration.ts';
import { taskMessageToolName } from '#main/lib/permissions/task-message.ts';
import { textResult, toInputSchema } from '#main/lib/host-tools/registry/tool-results.ts';
import { errorMessage } from '#shared/errors.ts';
import { captureIdentityMcpTaskCaller, type TaskCaller } from './task-caller.ts';
import type { McpTaskManager, TaskOutcome } from './task-manager.ts';
import { respondActions } from './task-responses.ts';

type Input = Record<string, unknown>;
type Handler = (input: Input, caller: TaskCaller) => TaskOutcome | Promise<TaskOutcome>;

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
    .describe('Absolute folders inside your own to work in. By default the task gets a new folder'),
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

export function createTaskTools(manager: McpTaskManager): BuiltinTool[] {
  const handleStartTask: Handler = (input, caller) => {
    const { prompt, workDirectories = [] } = parse(startSchema, input);
    return manager.startTask(caller, prompt, workDirectories);
  };
  const handleListTasks: Handler = (input, caller) =>
    manager.listTasks(caller, parse(listSchema, input).sourceChatId || caller.chatId);
  const handleGetTaskDetail: Handler = (input, caller) => {
    const { chatId, ...options } = parse(detailSchema, input);
    return manager.getTaskDetail(caller, chatId, options);
  };
  const handleCancelTask: Handler = (input, caller) =>
    manager.cancelIdentityMcpTask(caller, parse(taskSchema, input).chatId);
  const handleSendMessage: Handler = (input, caller) => {
    const { chatId, message } = parse(sendSchema, input);
    return manager.sendMessage(caller, chatId, message);
  };
  const handleRespondTask: Handler = (input, caller) => {
    const { chatId, ...reply } = parse(respondSchema, input);
    return manager.respondTask(caller, chatId, reply);
  };
  return [
    {
      name: 'nuvikwork_task_start',
      title: 'startTask',
      icon: 'task',
      subject: ({ prompt }) => prompt,
      link: 'task',
      audience: everybody,
      isForMainAgent: true,
      needsApproval: true,
      description:
        "Starts a separate task, which runs beside this one and appears in the user's sidebar. Use it when the " +
        'user asks for one, or for long work of its own.',
      inputSchema: toInputSchema(startSchema),
      run: taskHandler(handleStartTask),
    },
    {
      name: 'nuvikwork_task_list',
      title: 'checkTask',
      icon: 'task',
      subject: noSubject,
      audience: everybody,
      isForMainAgent: true,
      needsApproval: false,
      description: 'Lists the tasks that a task has started, with their status.',
      inputSchema: toInputSchema(listSchema),
      run: taskHandler(handleListTasks),
    },
    {
      name: 'nuvikwork_task_get',
      title: 'checkTask',
      icon: 'task',
      subject: noSubject,
      audience: everybody,
      isForMainAgent: true,
      needsApproval: false,
      description:
        "Returns a task's status, its answer, what it waits for and its latest messages.",
      inputSchema: toInputSchema(detailSchema),
      run: taskHandler(handleGetTaskDetail),
    },
    {
      name: 'nuvikwork_task_cancel',
      title: 'stopTask',
      icon: 'task',
      subject: nameTask,
      audience: everybody,
      isForMainAgent: true,
      needsApproval: true,
      description: 'Stops a running task.',
      inputSchema: toInputSchema(taskSchema),
      run: taskHandler(handleCancelTask),
    },
    {
      name: taskMessageToolName,
      title: 'messageTask',
      icon: 'task',
      subject: ({ message }) => message,
      link: 'task',
      audience: everybody,
      isForMainAgent: true,
      needsApproval: true,
      description: 'Sends a message to another task. It is queued if that task is busy.',
      inputSchema: toInputSchema(sendSchema),
      run: taskHandler(handleSendMessage),
    },
    {
      name: 'nuvikwork_task_respond',
      title: 'answerTask',
      icon: 'task',
      subject: nameTask,
      audience: everybody,
      isForMainAgent: true,
      needsApproval: true,
      description:
        'Responds to a waiting task that you have started: "answer" a question; "approve" a call once, "bypass" ' +
        'it for the whole task, or "deny" it; "continue" or "abort" after many steps. What you would have to ' +
        'ask for yourself, only the user can allow.',
      inputSchema: toInputSchema(respondSchema),
      run: taskHandler(handleRespondTask),
    },
  ];
}

function nameTask({ chatId }: Input): string | null | undefined {
  return getChatRow(String(chatId))?.name;
}

/** Identifies the caller, runs the handler and returns its outcome as JSON. Identity failures are thrown. */
function taskHandler(handler: Handler): BuiltinTool['run'] {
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
  handler: Handler,
  input: Input,
  caller: TaskCaller,
): Promise<TaskOutcome> {
  try {
    return await handler(input, caller);
  } catch (error) {
    if (error instanceof LocalIdentityError) throw error;
    return { success: false, error: errorMessage(error) };
  }
}

function parse<Arguments>(schema: z.ZodType<Arguments>, input: Input): Arguments {
  const parsed = schema.safeParse(input);
  if (!parsed.success) throw new Error(parsed.error.issues[0]?.message);
  return parsed.data;
}

function toResult(outcome: TaskOutcome): CallToolResult {
  return { ...textResult(JSON.stringify(outcome)), isError: !outcome.success };
}
