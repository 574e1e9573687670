import { mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import Database from '#platform/system/sqlite.ts';
import type { Device } from '../e2e/device.ts';
import { report } from './figures.ts';
import { withPerson, workOf } from './person.ts';

// Measures the time from the click in the sidebar to the first row, in a space of 10,000 files.

const fileCount = 10_000;
const filesPerAnswer = 100;

/** Adds answers with file cards to the one stored conversation. The application must not be running. */
function addFiles(device: Device): void {
  const folder = path.join(device.home, 'reports');
  mkdirSync(folder);
  const databases = readdirSync(device.home, { recursive: true, encoding: 'utf8' }).filter((name) =>
    /agents.*\.db$/.test(name),
  );
  const database = new Database(path.join(device.home, databases[0]!));
  const insert = database.prepare(
    `INSERT INTO messages (id, message_id, chat_id, sub_chat_id, sequence, role, parts, created_at, updated_at)
     SELECT $id, $id, chat_id, sub_chat_id, sequence + 1, 'assistant', $parts, created_at, updated_at
     FROM messages ORDER BY sequence DESC LIMIT 1`,
  );
  for (let start = 0; start < fileCount; start += filesPerAnswer) {
    const parts = Array.from({ length: filesPerAnswer }, (_, offset) => {
      const file = path.join(folder, `report-${start + offset}.md`);
      writeFileSync(file, '# Report');
      return {
        type: 'artifact',
        state: 'output-available',
        artifactId: file,
        path: file,
        disposition: 'published',
        mediaType: 'file',
      };
    });
    insert.run({ id: `answer-${start}`, parts: JSON.stringify(parts) });
  }
  database.close();
}

/** Runs in the page, so that the time of the test driver is not counted. */
const measureOpening = `new Promise((resolve) => {
  const start = performance.now();
  [...document.querySelectorAll('nav *')].findLast((node) => node.textContent === 'Files').click();
  const look = () => document.querySelector('[aria-label^="Select report-"]')
    ? resolve(performance.now() - start) : requestAnimationFrame(look);
  look();
})`;

await withPerson(async (person) => {
  const { device } = person;
  await person.button('New task').click();
  await device.quit();
  addFiles(device);
  await device.startApplication();
  const start = performance.now();
  await device.rpc.artifactSpace.refreshLocal.mutate({ force: true });
  report({ name: 'Index 10,000 files from scratch', value: performance.now() - start, unit: 'ms' });

  await device.quit();
  await device.startApplication();
  await person.page.getByRole('navigation').getByText('Files', { exact: true }).waitFor();
  // The start-up work must not be measured.
  await person.page.waitForTimeout(3000);
  const tools = await person.page.context().newCDPSession(person.page);
  await tools.send('Performance.enable', { timeDomain: 'threadTicks' });
  const readPageWork = async (): Promise<number> => {
    const { metrics } = await tools.send('Performance.getMetrics');
    return metrics.find(({ name }) => name === 'TaskDuration')!.value * 1000;
  };
  const pageBefore = await readPageWork();
  const mainBefore = workOf(device.application.pid);
  const value = await person.page.evaluate<number>(measureOpening);
  const main = workOf(device.application.pid) - mainBefore;
  const page = (await readPageWork()) - pageBefore;
  // Unlike the time on the clock, these hardly depend on what else the machine is doing.
  report({ name: 'CPU time of the opening, main process', value: main, unit: 'ms' });
  report({ name: 'CPU time of the opening, page', value: page, unit: 'ms' });
  report({ name: 'Open an artifact space of 10,000 files', value, unit: 'ms', aim: 200 });
});
