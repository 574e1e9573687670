import { type CallToolResult, createMcpHandler, McpServer } from '@modelcontextprotocol/server';
import * as z from 'zod';
import { errorMessage } from '#shared/errors.ts';
import { scheduleSchema } from '#shared/scheduled-tasks/schedule.ts';
import { SCHEDULE_TOOL } from '#shared/spaces/question-card.ts';
import type { Session } from '../sessions/session-store.ts';
import type { AssistantSchedules } from './assistant-schedules.ts';
import { AnswerContent } from './answer-content.ts';

interface Tasks {
  /** Starts a task and returns its id. */
  start: (name: string, instructions: string) => string;
  /** Returns all tasks of the user that run in the background. */
  list: () => readonly Session[];
  /** Sends a message to one of them. Throws if the user has started it and not handed it over. */
  continue: (id: string, text: string) => void;
  schedules: Pick<AssistantSchedules, 'create' | 'list' | 'remove'>;
  /** The tasks on the user's computers. */
  computer: {
    /** Throws if no computer can be reached. */
    start: (name: string, instructions: string) => Promise<string>;
    list: () => object[];
    /** Returns undefined if there is no such task. */
    read: (id: string) => Promise<object | undefined>;
    /** Throws if the user has not handed the task over. */
    continue: (id: string, text: string) => Promise<void>;
  };
}

const maxTasks = 50;

const placeSchema = z
  .enum(['background', 'computer'])
  .default('background')
  .describe(
    'On the "computer", the agent has the mail, calendar, apps and files of the user, who may have to approve steps there',
  );

/** Answers a request of an assistant to the connector with which it starts and reads tasks. */
export function answerToolRequest(request: Request, tasks: Tasks): Promise<Response> {
  return createMcpHandler(() => createServer(tasks)).fetch(request);
}

function createServer(tasks: Tasks): McpServer {
  const server = new McpServer({ name: 'tasks', version: '1' });
  registerScheduleTools(server, tasks);
  server.registerTool(
    'start_task',
    {
      description: `Starts a task that another agent does, for work of more than some minutes and for everything on the user's computer.
That agent knows only your instructions and sees none of your files. The user finds the task and its results in the list of tasks.`,
      inputSchema: z.object({
        name: z.string().trim().min(1).max(60).describe('A title for the user'),
        instructions: z
          .string()
          .trim()
          .min(1)
          .max(100_000)
          .describe('Everything that is to be done'),
        place: placeSchema,
      }),
    },
    ({ name, instructions, place }) =>
      answer(async () => ({
        task_id:
          place === 'computer'
            ? await tasks.computer.start(name, instructions)
            : tasks.start(name, instructions),
      })),
  );
  server.registerTool(
    'list_tasks',
    {
      description: `Lists the tasks in the background, those to come, and the latest ones on the user's computers.
A computer shows its tasks only while the user has switched on remote access, in the settings under "Phone".`,
    },
    () =>
      toResult({
        in_background: tasks.list().slice(0, maxTasks).map(describe),
        scheduled: tasks.schedules.list(),
        on_computers: tasks.computer.list().slice(0, maxTasks),
      }),
  );
  server.registerTool(
    'read_task',
    {
      description:
        'Returns the state of a task, and what its agent has answered last. It also takes the id of a task that the user mentions.',
      inputSchema: z.object({ task_id: z.string() }),
    },
    ({ task_id: id }) =>
      answer(async () => {
        const task = tasks.list().find(({ record }) => record.id === id);
        if (task) return { ...describe(task), answer: readAnswer(task) };
        const found = await tasks.computer.read(id);
        if (found) return found;
        throw new Error(
          'There is no such task. It may be deleted, or the user has not switched on remote access.',
        );
      }),
  );
  server.registerTool(
    'continue_task',
    {
      description: `Sends a message to the agent of a task that you have started, or that the user has mentioned with @ in a message to you.
Write only what they have asked for. Read the result later with read_task.`,
      inputSchema: z.object({
        task_id: z.string(),
        message: z.string().trim().min(1).max(20_000),
      }),
    },
    ({ task_id: id, message }) =>
      answer(async () => {
        if (tasks.list().some(({ record }) => record.id === id)) tasks.continue(id, message);
        else await tasks.computer.continue(id, message);
        return { task_id: id, status: 'running' };
      }),
  );
  return server;
}

function registerScheduleTools(server: McpServer, tasks: Tasks): void {
  server.registerTool(
    SCHEDULE_TOOL,
    {
      description: `Has a task done later, once or again and again, and tells the user when it is done. The user is asked first.
For a reminder, have it say what the user is to remember.`,
      inputSchema: z.object({
        name: z.string().trim().min(1).max(60).describe('A title for the user'),
        instructions: z.string().trim().min(1).max(100_000),
        schedule: scheduleSchema,
        place: placeSchema,
      }),
    },
    ({ place, ...work }) =>
      answer(async () => {
        if (place === 'background') return tasks.schedules.create(work);
        const request = `Create a scheduled task for the user, as follows.\n${JSON.stringify(work)}`;
        const id = await tasks.computer.start(work.name, request);
        return { task_id: id, status: 'The user is asked on the computer, in this task.' };
      }),
  );
  server.registerTool(
    'remove_schedule',
    {
      description: 'Removes a schedule that you have made.',
      inputSchema: z.object({ schedule_id: z.string() }),
    },
    ({ schedule_id: id }) =>
      answer(async () => {
        tasks.schedules.remove(id);
        return { schedule_id: id, status: 'removed' };
      }),
  );
}

function describe({ record: { id, name, updatedAt, isFromAssistant }, status }: Session) {
  const startedBy = isFromAssistant ? 'you' : 'user';
  return { task_id: id, name, status, started_by: startedBy, updated_at: updatedAt };
}

/** Tells the agent why something has failed. */
async function answer(work: () => Promise<object>): Promise<CallToolResult> {
  try {
    return toResult(await work());
  } catch (error) {
    return { ...toResult({ error: errorMessage(error) }), isError: true };
  }
}

function toResult(value: object): CallToolResult {
  return { content: [{ type: 'text', text: JSON.stringify(value) }] };
}

function readAnswer({ log, turn }: Session): string {
  const content = new AnswerContent(log, Math.max(0, ...turn.prompts.values()));
  content.update();
  return content.text;
}
