import * as z from 'zod';
import { jxa, type JxaScript } from '../jxa/script.ts';
import { AppleMcpServer, type AppleServerDeps, defineAppleTool } from './apple-mcp-server.ts';
import { ResultCache } from './result-cache.ts';
import { dateText, pageInput, requiredText, selectPage, toMoment } from './tool-inputs.ts';

const reminder = { name: requiredText, listName: requiredText.optional() };
const application = jxa`const app = Application("Reminders");`;
const describeReminder = jxa`const describe = (item) => ({
  name: read(() => item.name()),
  list: read(() => item.container().name()),
  completed: read(() => item.completed()),
  dueDate: read(() => item.dueDate()),
  priority: read(() => item.priority()),
  notes: read(() => item.body()),
});`;

export class AppleRemindersMcpServer extends AppleMcpServer {
  readonly remindersCache = new ResultCache();

  protected readonly tools = {
    list_lists: defineAppleTool({
      description: 'List the reminder lists',
      input: z.strictObject({}),
      isReadOnly: true,
      run: () =>
        this.remindersCache.get('lists', () =>
          this.run(jxa`${application}
return app.lists().map((list) => ({ name: list.name(), id: read(() => list.id()) }));`),
        ),
    }),
    list_reminders: defineAppleTool({
      description: 'List the reminders of a list, or of the default list',
      input: z.strictObject({
        listName: requiredText.optional(),
        filter: z.enum(['open', 'completed', 'all']).default('open'),
        ...pageInput,
      }),
      isReadOnly: true,
      run: async ({ listName, filter, ...page }) => {
        const key = JSON.stringify(['reminders', listName, filter]);
        const items = await this.remindersCache.get(key, () =>
          this.run(jxa`${selectList(listName)}
${describeReminder}
const items = ${filter === 'all' ? jxa`list.reminders()` : jxa`list.reminders.whose({ completed: ${filter === 'completed'} })()`};
return items.map(describe);`),
        );
        return selectPage(items as unknown[], page);
      },
    }),
    get_reminder: defineAppleTool({
      description: 'Read one reminder',
      input: z.strictObject(reminder),
      isReadOnly: true,
      run: ({ name, listName }) =>
        this.run(jxa`${findReminder(name, listName)}
${describeReminder}
return describe(item);`),
    }),
    create_reminder: defineAppleTool({
      description: 'Create a reminder in a list, or in the default list',
      input: z.strictObject({
        ...reminder,
        dueDate: dateText.optional(),
        priority: z
          .int()
          .min(0)
          .max(9)
          .optional()
          .describe('1 is the highest, 9 the lowest, 0 none'),
        notes: z.string().optional(),
      }),
      run: ({ name, listName, dueDate, priority, notes }) =>
        this.#write(jxa`${selectList(listName)}
const properties = { name: ${name} };
${dueDate === undefined ? undefined : jxa`properties.dueDate = new Date(${toMoment(dueDate)});`}
${priority === undefined ? undefined : jxa`properties.priority = ${priority};`}
${notes ? jxa`properties.body = ${notes};` : undefined}
list.reminders.push(app.Reminder(properties));
return { success: true, name: ${name} };`),
    }),
    complete_reminder: defineAppleTool({
      description: 'Mark a reminder as completed',
      input: z.strictObject(reminder),
      run: ({ name, listName }) =>
        this.#write(jxa`${findReminder(name, listName)}
item.completed = true;
return { success: true, name: ${name} };`),
    }),
    delete_reminder: defineAppleTool({
      description: 'Delete a reminder',
      input: z.strictObject(reminder),
      run: ({ name, listName }) =>
        this.#write(jxa`${findReminder(name, listName)}
app.delete(item);
return { success: true, deleted: ${name} };`),
    }),
  };

  constructor(deps: AppleServerDeps) {
    const name = 'builtin_apple_reminders';
    const description = 'Apple Reminders integration for managing reminders on macOS';
    super({ appName: 'Reminders', name, description }, deps);
  }

  #write(body: JxaScript): Promise<unknown> {
    return this.remindersCache.change(
      (key) => key !== 'lists',
      () => this.run(body),
    );
  }
}

function selectList(listName: string | undefined): JxaScript {
  if (listName === undefined) {
    return jxa`${application}
const list = app.defaultList();`;
  }
  return jxa`${application}
const lists = app.lists.whose({ name: ${listName} })();
if (lists.length === 0) throw new Error("List not found");
const list = lists[0];`;
}

/** Done reminders stay in their list, and those that repeat leave one behind each time. Open ones come first. */
function findReminder(name: string, listName: string | undefined): JxaScript {
  return jxa`${selectList(listName)}
const open = list.reminders.whose({ _and: [{ name: ${name} }, { completed: false }] })();
const item = open[0] ?? list.reminders.whose({ name: ${name} })()[0];
if (!item) throw new Error(${`Reminder not found: ${name}`});`;
}
