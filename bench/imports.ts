import { mkdirSync } from 'node:fs';
import path from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setTimeout } from 'node:timers/promises';
import { createHalvoStrategy } from '#main/lib/data-import/halvo/halvo-strategy.ts';
import type { HalvoSource } from '#main/lib/data-import/sources/source-paths.ts';
import { createHalvoData } from '#main/lib/data-import/test/halvo-data.ts';
import { createTaskImport } from '#main/lib/data-import/workflow/test/task-import-fixture.ts';
import { BUILTIN_MIGRATION_SOURCES } from '#shared/profile/plugin-kinds/migration-source.ts';
import { withBenchDatabase } from './database.ts';
import { report } from './figures.ts';

// Imports 2,000 conversations with 400,000 messages, and measures how long it delays other work meanwhile.

const mebibyte = 2 ** 20;

await withBenchDatabase(async (file) => {
  const directory = path.dirname(file);
  const home = path.join(directory, 'home');
  mkdirSync(home);
  // The snapshots of the source lie in the user's home.
  process.env.HOME = home;
  createHalvoData(home, { sessions: 2000, messages: 200 });
  const halvo = BUILTIN_MIGRATION_SOURCES.find(({ id }) => id === 'halvo') as HalvoSource;
  const strategy = createHalvoStrategy({ home, applicationData: path.join(home, '.config') });

  const usedBefore = process.memoryUsage.rss();
  let mostUsed = usedBefore;
  let isRunning = true;
  const watchMemory = async (): Promise<void> => {
    while (isRunning) {
      mostUsed = Math.max(mostUsed, process.memoryUsage.rss());
      await setTimeout(100);
    }
  };
  const watching = watchMemory();
  const delays = monitorEventLoopDelay({ resolution: 1 });
  delays.enable();
  const start = performance.now();
  const source = await strategy.open(halvo, new AbortController().signal);
  const { counts, failure } = await createTaskImport(directory).run(source!);
  const seconds = (performance.now() - start) / 1000;
  delays.disable();
  isRunning = false;
  await watching;
  if (failure || counts.messages < 400_000) throw new Error(JSON.stringify({ counts, failure }));

  report({ name: 'Import 400,000 messages in 2,000 tasks', value: seconds, unit: 's', aim: 60 });
  const delayed = delays.percentile(99) / 1e6;
  report({
    name: 'meanwhile: other work waits, 99th percentile',
    value: delayed,
    unit: 'ms',
    aim: 50,
  });
  const memory = (mostUsed - usedBefore) / mebibyte;
  report({ name: 'meanwhile: more memory of the main process', value: memory, unit: 'MB' });
});
