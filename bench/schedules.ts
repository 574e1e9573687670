import { getDatabase, writeTransaction } from '#main/lib/data/db/database.ts';
import { listScheduledTasks } from '#main/lib/scheduled-tasks/run-logs.ts';
import { IdentityCronRepository } from '#main/lib/scheduled-tasks/task-repository.ts';
import { testIdentityScope } from '#test/identity.ts';
import { withBenchDatabase } from './database.ts';
import { medianTime, report } from './figures.ts';

// Measures 1,000 scheduled tasks with 20 log entries each, none of which is due soon.

const total = 1000;
const hour = 3_600_000;

await withBenchDatabase(() => {
  const tasks = new IdentityCronRepository(getDatabase(), testIdentityScope());
  const schedule = JSON.stringify({ kind: 'cron', expr: '0 9 * * *', tz: 'Europe/Berlin' });
  const payload = JSON.stringify({ message: 'Sum up what has changed. '.repeat(20) });
  writeTransaction(() => {
    for (let index = 0; index < total; index += 1) {
      const id = `task-${index}`;
      tasks.insert({ id, name: id, schedule, payload, nextRunAt: Date.now() + hour + index });
      for (let run = 0; run < 20; run += 1) tasks.recordMiss(id, run * hour, 'sleep');
    }
  });
  const readAll = () => getDatabase().$client.prepare('SELECT * FROM scheduled_tasks').all();
  const baseline = { name: 'reading the rows', value: medianTime(20, readAll) };
  const listMs = medianTime(20, () => listScheduledTasks());
  report({ name: 'List 1,000 scheduled tasks', value: listMs, unit: 'ms', aim: 50, baseline });
  // While idle, the engine's only work that could grow with the tasks is these queries, once a minute.
  const idleMs = medianTime(200, () => [
    tasks.due(Date.now()),
    tasks.findEarliestRunAfter(Date.now()),
  ]);
  report({ name: 'Find the due ones among them', value: idleMs, unit: 'ms', baseline });
});
