import path from 'node:path';
import { initDatabase } from '#main/lib/data/db/database.ts';
import { connectDatabase } from '#main/lib/data/db/open-database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { workWithLimitedLife } from '#test/limited-life.ts';
import { createSampleSource, killSample } from './sample-source.ts';
import { createTaskImport } from './task-import-fixture.ts';

// A child process for the test that kills imports. It does what the application does after a crash, and imports again.

const [directory = ''] = process.argv.slice(2);
initDatabase({ consume: () => connectDatabase(path.join(directory, 'main.db')) });
await runWithTestIdentity(async () => {
  const taskImport = createTaskImport(directory);
  const source = createSampleSource({ home: path.join(directory, 'home'), ...killSample });
  await workWithLimitedLife(async () => {
    await taskImport.removeLeftovers();
    await taskImport.run(source);
  });
});
