import * as z from 'zod';
import { statusFields } from '#main/lib/data/chats/core/chat-fields.ts';
import { getSubChatById } from '#main/lib/data/chats/read-chats.ts';
import { listDesktopControlSessions } from '#main/lib/data/chats/sub-chat-sessions.ts';
import { readRecentMessages } from '#main/lib/data/messages/recent-messages.ts';
import { migrateSubChatOnDemand } from '#main/lib/data/messages/legacy-messages.ts';
import { summarizeMessage } from '#main/lib/task-tools/message-summaries.ts';
import type { DesktopTasks } from '../tasks/desktop-tasks.ts';
import { requireSession } from '../tasks/session-resolution.ts';
import { type ControlTool, defineControlTool } from './control-tool.ts';

const id = z.string().min(1).max(200);

/** The tools with which a program runs tasks and reads sessions. */
export function createTaskTools(tasks: DesktopTasks): ControlTool[] {
  return [
    defineControlTool({
      name: 'task_start',
      description:
        'Start a task for the agent in a new session, or in an existing one that is idle. Returns at once; follow it with task_status.',
      input: z.strictObject({
        request_id: id.describe('A new unique id. Repeating it does not start a second task'),
        prompt: z.string().trim().min(1).max(200_000),
        session_id: id.optional(),
        local_project_id: id.optional(),
        project_name: z.string().trim().min(1).max(100).optional(),
        working_directories: z.array(z.string()).optional().describe('Absolute paths'),
        workspace_mode_id: id.optional(),
      }),
      run: (input) => tasks.start(input),
    }),
    defineControlTool({
      name: 'task_status',
      description: 'Read the state and the answer of a task, and what waits for the user',
      input: z.strictObject({
        task_id: id.describe('The request_id of task_start'),
        wait_seconds: z.int().min(0).max(50).default(0).describe('Waits so long for the end'),
      }),
      isReadOnly: true,
      run: (input, { signal }) => tasks.read(input.task_id, input.wait_seconds, signal),
    }),
    defineControlTool({
      name: 'task_events',
      description: 'Read what has happened in a task, in order',
      input: z.strictObject({
        task_id: id,
        after: z.int().min(0).default(0).describe('The sequence number of the last event you have'),
        limit: z.int().min(1).max(200).default(50),
      }),
      isReadOnly: true,
      run: ({ task_id: taskId, after, limit }) => tasks.readEvents(taskId, after, limit),
    }),
    defineControlTool({
      name: 'session_list',
      description: "List the user's sessions, the latest first",
      input: z.strictObject({
        limit: z.int().min(1).max(100).default(20),
        offset: z.int().min(0).default(0),
      }),
      isReadOnly: true,
      run: listSessions,
    }),
    defineControlTool({
      name: 'session_read',
      description: 'Read the latest messages of a session',
      input: z.strictObject({ session_id: id, limit: z.int().min(1).max(50).default(10) }),
      isReadOnly: true,
      run({ session_id: sessionId, limit }) {
        requireSession(sessionId);
        migrateSubChatOnDemand(sessionId);
        const { messages } = readRecentMessages({ subChatId: sessionId, limit });
        return { session_id: sessionId, messages: messages.map(summarizeMessage) };
      },
    }),
  ];
}

function listSessions({ limit, offset }: { limit: number; offset: number }) {
  const sessions = listDesktopControlSessions(limit, offset).map((session) => {
    const { chat, updatedAt } = getSubChatById(session.session_id)!;
    return {
      ...session,
      status: statusFields.taskStatus.read(chat),
      updated_at: updatedAt,
      directory: chat.worktreePath ?? chat.project?.path,
    };
  });
  return { sessions };
}
