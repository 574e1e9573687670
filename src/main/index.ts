import { launchWorkerEntry, WORKER_ENTRY_ENV_KEY } from './startup/entry/worker-entry.ts';

// Every process of the application starts here. This module decides the process's role.
if (process.env[WORKER_ENTRY_ENV_KEY]?.trim()) {
  await launchWorkerEntry().catch((error: unknown) => {
    console.error(`[UVT Worker Entry] ${String(error)}`);
    process.exit(1);
  });
} else {
  const { startApplication } = await import('./entry-app.ts');
  await startApplication();
}
