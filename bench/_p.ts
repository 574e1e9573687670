import { chats, subChats } from '#main/lib/data/chats/schema.ts';
import { renameSubChat } from '#main/lib/data/chats/update-chats.ts';
import { getDatabase, writeTransaction } from '#main/lib/data/db/database.ts';
import { appendMessage } from '#main/lib/data/messages/message-writes.ts';
import { createLocalProject, listLocalProjects } from '#main/lib/data/projects/local-projects.ts';
import { searchTasks } from '#main/lib/data/sidebar/search-tasks.ts';
import { readSidebarLayout } from '#main/lib/data/sidebar/sidebar-layout.ts';
import { moveTask, setSidebarTaskSortPreferences } from '#main/lib/data/sidebar/sidebar-moves.ts';
import { withTaskStates } from '#main/lib/data/sidebar/task-states.ts';
import { listActiveTasks } from '#main/lib/data/sidebar/sidebar-tasks.ts';
import { watchSidebar } from '#main/lib/data/sidebar/watch-sidebar.ts';
import { runWithTestIdentity, testIdentityScope } from '#test/identity.ts';
import { median, report, timed, withBenchDatabase } from './measure.ts';

// A sidebar of 10,000 tasks, half of them in 50 projects. `node --import tsx bench/sidebar.ts [tasks]`.

const total = Number(process.argv[2] ?? 10_000);
const states = {
  sessions: { getRunningTaskIds: () => [], getRunningTurn: () => undefined },
  interactions: { snapshot: () => [] },
  completions: { peekIdentityCompletions: () => [] },
};

function fill(): void {
  const { identityKey } = testIdentityScope();
  const look = { icon: 'folder', iconColor: 'gray', rootPaths: [] } as const;
  const projects = Array.from({ length: 50 }, (_, index) =>
    createLocalProject({ ...look, name: `Project ${index}`, rootPaths: [] }),
  );
  for (let index = 0; index < total; index += 1) {
    const id = `task-${index}`;
    const localProjectId = index % 2 ? projects[index % 50]!.id : null;
    const time = new Date(1_700_000_000_000 + ((index * 7919) % total) * 60_000);
    const name = `What the customer wrote, part ${index}`;
    const ext = '{"taskStatus":"completed","taskStatusUpdatedAt":1766700000000}';
    const task = { id, identityKey, localProjectId, name, ext, createdAt: time };
    getDatabase()
      .insert(chats)
      .values({ ...task, lastRoundStartedAt: time })
      .run();
    getDatabase()
      .insert(subChats)
      .values({ id: `${id}-1`, chatId: id })
      .run();
  }
}

async function measure(): Promise<void> {
  writeTransaction(fill);
  const sorted=(f:()=>any)=>{const t=Array.from({length:41},()=>timed(f)).sort((a,b)=>a-b);return [t[0],t[10],t[20],t[30]].map(x=>x!.toFixed(1)).join(' ')};
  for(let i=0;i<3;i++){console.log('all', sorted(()=>listActiveTasks(total)), 'first', sorted(()=>listActiveTasks(500)));
  console.log('with states', sorted(()=>withTaskStates(listActiveTasks(total),states)));}
  const whole = median(15, () => timed(() => [listActiveTasks(total), listLocalProjects()]));
  report(`read ${total} tasks`, whole, 'ms', whole <= 20);
}

await withBenchDatabase(() => runWithTestIdentity(measure));
