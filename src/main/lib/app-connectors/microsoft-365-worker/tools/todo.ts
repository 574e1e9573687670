import type { TodoTask, TodoTaskList } from '@microsoft/microsoft-graph-types';
import * as z from 'zod';
import type { CallDescription } from '#shared/app-connectors/worker-protocol.ts';
import type { GraphClient } from '../graph/graph-client.ts';
import { graphPath } from '../graph/graph-path.ts';
import { field, lines } from './text.ts';
import { formatDay, formatTime, localTimeZone, timeHint, toGraphTime } from './time.ts';
import { createTool, formatPage, limitInput, pageInput } from './tool.ts';

const listInput = z.string().optional().describe("Otherwise the user's usual list");

const taskInput = {
  title: z.string().min(1),
  notes: z.string().optional(),
  due: z.iso.date().optional().describe('Date such as 2026-12-28'),
  reminder: z.string().optional().describe(timeHint),
  important: z.boolean().optional(),
};

interface TaskValues {
  title?: string;
  notes?: string;
  due?: string;
  reminder?: string;
  important?: boolean;
}

export const todoTools = [
  createTool('ms_todo_list_lists', {
    description: 'List the to-do lists.',
    shape: { page: pageInput },
    run: async ({ page }, call) => {
      const found = page
        ? await call.graph.getPage<TodoTaskList>(call.openPage(page))
        : await call.graph.getPage<TodoTaskList>('/me/todo/lists');
      return formatPage(call, found, ({ displayName, wellknownListName, isShared, id }) => {
        const isDefault = wellknownListName === 'defaultList';
        return lines(
          `${displayName}${isDefault ? ' [default]' : ''}${isShared ? ' [shared]' : ''}`,
          field('id', id),
        );
      });
    },
  }),

  createTool('ms_todo_list_tasks', {
    description: 'List the open tasks of a to-do list.',
    shape: {
      list_id: listInput,
      include_done: z.boolean().default(false),
      limit: limitInput(50),
      page: pageInput,
    },
    run: async ({ list_id: id, include_done: includesDone, limit, page }, call) => {
      const found = page
        ? await call.graph.getPage<TodoTask>(call.openPage(page))
        : await call.graph.getPage<TodoTask>(`${await resolveList(call.graph, id)}/tasks`, {
            $filter: includesDone ? undefined : "status ne 'completed'",
            $top: limit,
          });
      return formatPage(call, found, formatTask, 'There are no such tasks.');
    },
  }),

  createTool('ms_todo_create_list', {
    description: 'Create a to-do list.',
    shape: { name: z.string().min(1) },
    run: async ({ name }, { graph }) => {
      const list = await graph.post<TodoTaskList>('/me/todo/lists', { displayName: name });
      return lines('The list was created.', field('id', list.id));
    },
  }),

  createTool('ms_todo_create_task', {
    description: 'Add a task to a to-do list.',
    shape: { list_id: listInput, ...taskInput },
    run: async ({ list_id: id, ...values }, { graph }) => {
      const list = await resolveList(graph, id);
      const task = await graph.post<TodoTask>(`${list}/tasks`, toTask(values));
      return lines('The task was created.', field('id', task.id));
    },
    describe: async ({ list_id: id, title, notes }, { graph }) => ({
      ...(await describeList(graph, id)),
      titles: [title],
      content: notes,
    }),
  }),

  createTool('ms_todo_update_task', {
    description: 'Change a task or mark it as done. What you leave out stays as it is.',
    shape: {
      task_id: z.string(),
      list_id: listInput,
      ...taskInput,
      title: taskInput.title.optional(),
      is_done: z.boolean().optional(),
    },
    run: async ({ task_id: task, list_id: id, is_done: isDone, ...values }, { graph }) => {
      const list = await resolveList(graph, id);
      await graph.patch(list + graphPath`/tasks/${task}`, {
        ...toTask(values),
        ...(isDone !== undefined && { status: isDone ? 'completed' : 'notStarted' }),
      });
      return 'The task was changed.';
    },
    describe: async ({ task_id: task, list_id: id, title, notes }, { graph }) => {
      const path = (await resolveList(graph, id)) + graphPath`/tasks/${task}`;
      const { title: current } = await graph.get<TodoTask>(path);
      return {
        ...(await describeList(graph, id)),
        titles: [current ?? '', ...(title === undefined ? [] : [`→ ${title}`])],
        content: notes,
      };
    },
  }),

  createTool('ms_todo_delete_task', {
    description: 'Delete a task. To finish one, mark it as done instead.',
    shape: { task_id: z.string(), list_id: listInput },
    run: async ({ task_id: task, list_id: id }, { graph }) => {
      await graph.delete((await resolveList(graph, id)) + graphPath`/tasks/${task}`);
      return 'The task was deleted.';
    },
    describe: async ({ task_id: task, list_id: id }, { graph }) => {
      const path = (await resolveList(graph, id)) + graphPath`/tasks/${task}`;
      return { titles: [(await graph.get<TodoTask>(path)).title ?? ''] };
    },
  }),
];

async function describeList(
  graph: GraphClient,
  id: string | undefined,
): Promise<Pick<CallDescription, 'readers' | 'place'>> {
  const path = await resolveList(graph, id);
  const { displayName, isShared } = await graph.get<TodoTaskList>(path);
  return { readers: isShared ? [`Everybody with the list “${displayName}”`] : [], place: path };
}

/** Returns the path of the list, or of the default one. */
async function resolveList(graph: GraphClient, id: string | undefined): Promise<string> {
  if (id) return graphPath`/me/todo/lists/${id}`;
  const lists = await graph.getAll<TodoTaskList>('/me/todo/lists');
  const standard = lists.find(({ wellknownListName }) => wellknownListName === 'defaultList');
  if (!standard?.id) throw new Error('There is no default list; name one');
  return graphPath`/me/todo/lists/${standard.id}`;
}

function formatTask(task: TodoTask): string {
  const marks = [
    task.status === 'completed' && 'done',
    task.importance === 'high' && 'important',
    task.recurrence && 'repeated',
  ].filter(Boolean);
  return lines(
    `${task.title}${marks.length > 0 ? ` [${marks.join(', ')}]` : ''}`,
    field('Due', formatDay(task.dueDateTime)),
    task.isReminderOn && field('Reminder', formatTime(task.reminderDateTime)),
    field('Notes', task.body?.content?.trim().slice(0, 500)),
    field('id', task.id),
  );
}

function toTask({ title, notes, due, reminder, important }: TaskValues): TodoTask {
  return {
    ...(title !== undefined && { title }),
    ...(notes !== undefined && { body: { contentType: 'text', content: notes } }),
    ...(due && { dueDateTime: { dateTime: `${due}T00:00:00`, timeZone: localTimeZone() } }),
    ...(reminder && { isReminderOn: true, reminderDateTime: toGraphTime(reminder) }),
    ...(important !== undefined && { importance: important ? 'high' : 'normal' }),
  };
}
