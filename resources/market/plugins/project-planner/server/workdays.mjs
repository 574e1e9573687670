// An MCP server that calculates with working days. It has no dependencies and uses no network.
import { createInterface } from 'node:readline';

const dayMs = 24 * 60 * 60 * 1000;
const maxDays = 20_000;

function parseDate(text) {
  const date = new Date(`${text}T00:00:00Z`);
  const isValid = /^\d{4}-\d{2}-\d{2}$/.test(text) && !Number.isNaN(date.getTime());
  if (!isValid || formatDate(date) !== text)
    throw new Error(`"${text}" is not a date (YYYY-MM-DD)`);
  return date;
}

function formatDate(date) {
  return date.toISOString().slice(0, 10);
}

/** Knows which days are worked on. Weekends are days of the week, from 0 (Sunday) to 6. */
class WorkCalendar {
  constructor({ holidays = [], weekend = [0, 6] } = {}) {
    this.holidays = new Set(holidays.map((day) => formatDate(parseDate(day))));
    this.weekend = new Set(weekend);
    if (this.weekend.size >= 7) throw new Error('At least one day of the week must be worked on');
  }

  isWorkday(date) {
    return !this.weekend.has(date.getUTCDay()) && !this.holidays.has(formatDate(date));
  }

  /** Returns the first working day on or after the date, or on or before it if `step` is -1. */
  nearest(date, step = 1) {
    let day = date;
    for (let tried = 0; !this.isWorkday(day); tried += 1) {
      if (tried > maxDays) throw new Error('There is no working day');
      day = new Date(day.getTime() + step * dayMs);
    }
    return day;
  }

  /** Returns the working day that is `count` working days away. The date itself is not counted. */
  add(date, count) {
    if (!Number.isInteger(count) || Math.abs(count) > maxDays)
      throw new Error('Invalid number of days');
    const step = count < 0 ? -1 : 1;
    let day = count === 0 ? this.nearest(date) : date;
    for (let left = Math.abs(count); left > 0; left -= 1) {
      day = this.nearest(new Date(day.getTime() + step * dayMs), step);
    }
    return day;
  }

  /** Counts the working days of the period, with its first and last day. */
  count(from, to) {
    if (to.getTime() - from.getTime() > maxDays * dayMs) throw new Error('The period is too long');
    let count = 0;
    for (let day = from; day <= to; day = new Date(day.getTime() + dayMs)) {
      if (this.isWorkday(day)) count += 1;
    }
    return count;
  }

  /** Counts the working days that come after `from`, up to `to`. */
  countAfter(from, to) {
    return this.count(new Date(from.getTime() + dayMs), to);
  }
}

/** Orders the tasks so that each comes after those that it needs. */
function orderTasks(tasks) {
  const byId = new Map(tasks.map((task) => [task.id, task]));
  if (byId.size !== tasks.length) throw new Error('Two tasks have the same id');
  const ordered = [];
  const states = new Map();
  const visit = (task, path) => {
    if (states.get(task.id) === 'done') return;
    if (states.get(task.id) === 'open') {
      throw new Error(`These tasks wait for each other: ${[...path, task.id].join(' → ')}`);
    }
    states.set(task.id, 'open');
    for (const id of task.needs ?? []) {
      const needed = byId.get(id);
      if (!needed) throw new Error(`Task "${task.id}" needs the unknown task "${id}"`);
      visit(needed, [...path, task.id]);
    }
    states.set(task.id, 'done');
    ordered.push(task);
  };
  for (const task of tasks) {
    if (!Number.isInteger(task.days) || task.days < 1 || task.days > 1000) {
      throw new Error(`The days of task "${task.id}" must be a whole number from 1`);
    }
    visit(task, []);
  }
  return ordered;
}

/** Schedules every task as early as possible. Its slack is how far it can slip without moving the end. */
function schedule({ start, tasks, deadline, ...calendarOptions }) {
  const calendar = new WorkCalendar(calendarOptions);
  const first = calendar.nearest(parseDate(start));
  const ordered = orderTasks(tasks);
  const begins = new Map();
  const ends = new Map();
  for (const { id, days, needs = [] } of ordered) {
    const begin = Math.max(0, ...needs.map((needed) => ends.get(needed)));
    begins.set(id, begin);
    ends.set(id, begin + days);
  }
  const total = Math.max(0, ...ends.values());
  const latestEnds = new Map(ordered.map(({ id }) => [id, total]));
  for (const { id, days, needs = [] } of ordered.toReversed()) {
    for (const needed of needs) {
      latestEnds.set(needed, Math.min(latestEnds.get(needed), latestEnds.get(id) - days));
    }
  }
  const slackOf = (id) => latestEnds.get(id) - ends.get(id);
  const end = calendar.add(first, Math.max(0, total - 1));
  const limit = deadline && parseDate(deadline);
  return {
    end: formatDate(end),
    workingDays: total,
    criticalPath: ordered.filter(({ id }) => slackOf(id) === 0).map(({ id }) => id),
    tasks: tasks.map(({ id }) => ({
      id,
      start: formatDate(calendar.add(first, begins.get(id))),
      end: formatDate(calendar.add(first, ends.get(id) - 1)),
      slackDays: slackOf(id),
    })),
    ...(limit && {
      deadlineMet: end <= limit,
      // The days after the end, or as a negative number those after the deadline.
      reserveDays: calendar.countAfter(end, limit) - calendar.countAfter(limit, end),
    }),
  };
}

const date = { type: 'string', description: 'YYYY-MM-DD' };
const calendarProperties = {
  holidays: { type: 'array', items: date, description: 'Days on which nobody works' },
  weekend: {
    type: 'array',
    items: { type: 'integer', minimum: 0, maximum: 6 },
    description: 'Free days of the week, 0 is Sunday. By default Saturday and Sunday.',
  },
};

const tools = {
  add_working_days: {
    description: 'Returns the date that is a number of working days after (or before) a date.',
    properties: { date, days: { type: 'integer' }, ...calendarProperties },
    required: ['date', 'days'],
    run: ({ date: from, days, ...options }) => ({
      date: formatDate(new WorkCalendar(options).add(parseDate(from), days)),
    }),
  },
  count_working_days: {
    description: 'Counts the working days of a period, including its first and last day.',
    properties: { from: date, to: date, ...calendarProperties },
    required: ['from', 'to'],
    run: ({ from, to, ...options }) => ({
      workingDays: new WorkCalendar(options).count(parseDate(from), parseDate(to)),
    }),
  },
  schedule: {
    description:
      'Calculates start, end and slack of every task of a project, the end date and the critical path.',
    properties: {
      start: date,
      deadline: date,
      tasks: {
        type: 'array',
        minItems: 1,
        maxItems: 500,
        items: {
          type: 'object',
          properties: {
            id: { type: 'string' },
            days: { type: 'integer', minimum: 1, description: 'Duration in working days' },
            needs: {
              type: 'array',
              items: { type: 'string' },
              description: 'Ids of the tasks that must be finished before',
            },
          },
          required: ['id', 'days'],
        },
      },
      ...calendarProperties,
    },
    required: ['start', 'tasks'],
    run: schedule,
  },
};

function callTool({ name, arguments: input = {} }) {
  const tool = Object.hasOwn(tools, name) ? tools[name] : undefined;
  if (!tool) throw new Error(`Unknown tool: ${name}`);
  try {
    const result = tool.run(input);
    return { content: [{ type: 'text', text: JSON.stringify(result) }], structuredContent: result };
  } catch (error) {
    return { content: [{ type: 'text', text: error.message }], isError: true };
  }
}

const methods = {
  initialize: ({ protocolVersion }) => ({
    protocolVersion,
    capabilities: { tools: {} },
    serverInfo: { name: 'workdays', version: '1.0.0' },
  }),
  ping: () => ({}),
  'tools/list': () => ({
    tools: Object.entries(tools).map(([name, { description, properties, required }]) => ({
      name,
      description,
      inputSchema: { type: 'object', properties, required },
      annotations: { readOnlyHint: true, openWorldHint: false },
    })),
  }),
  'tools/call': callTool,
};

function answer({ id, method, params = {} }) {
  if (!Object.hasOwn(methods, method)) {
    return { id, error: { code: -32_601, message: `Unknown method: ${method}` } };
  }
  try {
    return { id, result: methods[method](params) };
  } catch (error) {
    return { id, error: { code: -32_602, message: error.message } };
  }
}

createInterface({ input: process.stdin }).on('line', (line) => {
  let message;
  try {
    message = JSON.parse(line);
  } catch {
    message = undefined;
  }
  // A message without an id is a notification, which needs no answer.
  if (message?.id === undefined) return;
  process.stdout.write(`${JSON.stringify({ jsonrpc: '2.0', ...answer(message) })}\n`);
});
