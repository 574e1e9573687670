import { type CallToolResult, createMcpHandler, McpServer } from '@modelcontextprotocol/server';
import * as z from 'zod';
import { errorMessage } from '#shared/errors.ts';
import type { Session } from '../sessions/session-store.ts';
import { AnswerContent } from './answer-content.ts';

interface Tasks {
  /** Starts a task and returns its id. */
  start: (name: string, instructions: string) => string;
  /** Returns the tasks that the assistant has started. */
  list: () => readonly Session[];
  /** The tasks on the user's computers. */
  computer: {
    list: () => object[];
    /** Returns undefined if there is no such task. */
    read: (id: string) => Promise<object | undefined>;
    /** Throws if the user has not handed the task over. */
    continue: (id: string, text: string) => Promise<void>;
  };
}

const maxComputerTasks = 50;

/** Answers a request of an assistant to the connector with which it starts and reads tasks. */
export function answerToolRequest(request: Request, tasks: Tasks): Promise<Response> {
  return createMcpHandler(() => createServer(tasks)).fetch(request);
}

function createServer(tasks: Tasks): McpServer {
  const server = new McpServer({ name: 'tasks', version: '1' });
  server.registerTool(
    'start_task',
    {
      description: `Starts a task that another agent does in the background, for work of more than some minutes.
That agent knows only your instructions and sees none of your files. The user finds the task and its results in the list of tasks.`,
      inputSchema: z.object({
        name: z.string().trim().min(1).max(60).describe('A title for the user'),
        instructions: z
          .string()
          .trim()
          .min(1)
          .max(100_000)
          .describe('Everything that is to be done'),
      }),
    },
    ({ name, instructions }) => toResult({ task_id: tasks.start(name, instructions) }),
  );
  server.registerTool(
    'list_tasks',
    {
      description: `Lists the tasks that you have started, and the latest tasks on the user's computers.
A computer shows its tasks only while the user has switched on remote access, in the settings under "Phone".`,
    },
    () =>
      toResult({
        started: tasks.list().map(describe),
        on_computers: tasks.computer.list().slice(0, maxComputerTasks),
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
      description: `Sends a message to the agent of a task on the user's computer, which works with the files there.
The user has to mention the task in a message to you before. Write only what they have asked for. Read the result later with read_task.`,
      inputSchema: z.object({
        task_id: z.string(),
        message: z.string().trim().min(1).max(20_000),
      }),
    },
    ({ task_id: id, message }) =>
      answer(async () => {
        await tasks.computer.continue(id, message);
        return { task_id: id, status: 'running' };
      }),
  );
  return server;
}

function describe({ record: { id, name, updatedAt }, status }: Session) {
  return { task_id: id, name, status, updated_at: updatedAt };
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
