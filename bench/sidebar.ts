import { chats, subChats } from '#main/lib/data/chats/schema.ts';
import { renameSubChat } from '#main/lib/data/chats/update-chats.ts';
import { getDatabase, writeTransaction } from '#main/lib/data/db/database.ts';
import { createLocalProject } from '#main/lib/data/projects/local-projects.ts';
import { searchChatsByContent } from '#main/lib/data/sidebar/operations/search-chats.ts';
import { moveTask, setSidebarSort } from '#main/lib/data/sidebar/operations/sidebar-moves.ts';
import { listActiveTasks } from '#main/lib/data/sidebar/sidebar-tasks.ts';
import {
  readSidebarChange,
  watchSidebar,
} from '#main/lib/data/sidebar/operations/watch-sidebar.ts';
import { testIdentityScope } from '#test/identity.ts';
import { withBenchDatabase } from './database.ts';
import { median, medianTime, report } from './figures.ts';

// Measures a sidebar of 10,000 tasks, half of them in 50 projects.

const total = 10_000;

const idle = {
  sessions: { getRunningTaskIds: () => [], getRunningTurn: () => undefined },
  interactions: { snapshot: () => [] },
  unread: { getUnreadChatIds: () => new Set<string>() },
};

function fill(): void {
  const { identityKey } = testIdentityScope();
  const projects = Array.from({ length: 50 }, (_, index) =>
    createLocalProject({
      name: `Project ${index}`,
      icon: 'folder',
      iconColor: 'gray',
      rootPaths: [],
    }),
  );
  for (let index = 0; index < total; index += 1) {
    const id = `task-${index}`;
    const task = {
      id,
      identityKey,
      name: `What the customer wrote, part ${index}`,
      localProjectId: index % 2 ? projects[index % 50]!.project.id : null,
      ext: '{"taskStatus":"completed","taskStatusUpdatedAt":1766700000000}',
      lastRoundStartedAt: new Date(1_700_000_000_000 + ((index * 7919) % total) * 60_000),
    };
    getDatabase().insert(chats).values(task).run();
    getDatabase()
      .insert(subChats)
      .values({ id: `${id}-1`, chatId: id })
      .run();
  }
}

function measure(name: string, aim: number, work: (run: number) => unknown): void {
  report({ name, value: medianTime(51, work), unit: 'ms', aim });
}

async function measureOpening(): Promise<void> {
  const appeared: number[] = [];
  const complete: number[] = [];
  for (let run = 0; run < 15; run += 1) {
    const start = performance.now();
    let count = 0;
    for await (const { tasks = [] } of watchSidebar(idle)) {
      if (count === 0) appeared.push(performance.now() - start);
      count += tasks.length;
      if (count === total) break;
    }
    complete.push(performance.now() - start);
  }
  report({
    name: '10,000 tasks: the sidebar appears',
    value: median(appeared),
    unit: 'ms',
    aim: 20,
  });
  report({
    name: '10,000 tasks: the sidebar has the last of them',
    value: median(complete),
    unit: 'ms',
  });
}

async function run(): Promise<void> {
  writeTransaction(fill);
  await measureOpening();
  measure('10,000 tasks: one is renamed and told', 5, (index) => {
    renameSubChat({ id: `task-${index}-1`, name: 'Another name' });
    readSidebarChange([`task-${index}`], new Set(), idle);
  });

  const preferences = { pinned: 'manual', projects: 'manual', recent: 'manual' } as const;
  let { revision } = setSidebarSort({ preferences, expectedRevision: 0 });
  const recent = listActiveTasks(200).filter(({ localProjectId }) => localProjectId === null);
  const container = { type: 'recent' } as const;
  measure('10,000 tasks: one is moved by hand', 5, (index) => {
    const position = { edge: 'before', anchorId: recent[index]!.id } as const;
    const move = { taskId: recent[index + 20]!.id, container, position };
    ({ revision } = moveTask({ ...move, expectedRevision: revision }));
  });
  measure('10,000 tasks: search by name', 50, () =>
    searchChatsByContent({ query: 'part 4711', limit: 20 }),
  );
}

await withBenchDatabase(run);
