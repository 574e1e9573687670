import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { chats, subChats } from '#main/lib/data/chats/schema.ts';
import { renameSubChat } from '#main/lib/data/chats/update-chats.ts';
import {
  closeDatabase,
  getDatabase,
  initDatabase,
  writeTransaction,
} from '#main/lib/data/db/database.ts';
import { openApplicationDatabase } from '#main/lib/data/db/open-database.ts';
import { createLocalProject } from '#main/lib/data/projects/local-projects.ts';
import { searchTasks } from '#main/lib/data/sidebar/search-tasks.ts';
import { moveTask, setSidebarTaskSortPreferences } from '#main/lib/data/sidebar/sidebar-moves.ts';
import { listActiveTasks } from '#main/lib/data/sidebar/sidebar-tasks.ts';
import { readSidebarChange, watchSidebar } from '#main/lib/data/sidebar/watch-sidebar.ts';
import { runWithTestIdentity, testIdentityScope } from '#test/identity.ts';
import { quantile, report } from './figures.ts';

// A sidebar of 10,000 tasks, half of them in 50 projects. `node --import tsx bench/sidebar.ts [tasks]` prints
// what it measured.

const total = Number(process.argv[2] ?? 10_000);

const idle = {
  sessions: { getRunningTaskIds: () => [], getRunningTurn: () => undefined },
  interactions: { snapshot: () => [] },
  completions: { peekIdentityCompletions: () => [] },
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
      localProjectId: index % 2 ? projects[index % 50]!.id : null,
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
  const times = Array.from({ length: 51 }, (_, run) => {
    const start = performance.now();
    work(run);
    return performance.now() - start;
  });
  report({ name, value: quantile(times, 0.5), unit: 'ms', aim });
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
  report({ name: 'sidebar appears', value: quantile(appeared, 0.5), unit: 'ms', aim: 20 });
  report({ name: 'sidebar has its last task', value: quantile(complete, 0.5), unit: 'ms' });
}

async function run(): Promise<void> {
  writeTransaction(fill);
  await measureOpening();
  measure('one task is renamed and told', 5, (index) => {
    renameSubChat({ subChatId: `task-${index}-1`, name: 'Another name' });
    readSidebarChange([`task-${index}`], new Set(), idle);
  });

  const preferences = { pinned: 'manual', projects: 'manual', recent: 'manual' } as const;
  let { revision } = setSidebarTaskSortPreferences({ preferences, expectedRevision: 0 });
  const recent = listActiveTasks(200).filter(({ localProjectId }) => localProjectId === null);
  const container = { type: 'recent' } as const;
  measure('one task is moved by hand', 5, (index) => {
    const position = { edge: 'before', anchorId: recent[index]!.id } as const;
    const move = { taskId: recent[index + 20]!.id, container, position };
    ({ revision } = moveTask({ ...move, expectedRevision: revision }));
  });
  measure('search by name', 50, () => searchTasks({ query: 'part 4711', limit: 20 }));
}

const folder = mkdtempSync(path.join(tmpdir(), 'nuvikwork-bench-'));
const file = path.join(folder, 'sidebar.db');
try {
  writeFileSync(file, '');
  const migrations = path.resolve(import.meta.dirname, '../resources/migrations');
  const { database } = openApplicationDatabase(file, migrations);
  initDatabase({ consume: () => database });
  await runWithTestIdentity(run);
} finally {
  closeDatabase();
  rmSync(folder, { recursive: true, force: true });
}
