import { startApplication } from './entry-app.ts';
import { launchWorkerEntry, WORKER_ENTRY_ENV_KEY } from './startup/entry/worker-entry.ts';

// `scripts/setup.mjs` sets this for the main process. Programs that inherited it would allocate memory more slowly.
delete process.env.MALLOC_TRIM_THRESHOLD_;

// Every process of the application starts here. This module decides the process's role.
if (process.env[WORKER_ENTRY_ENV_KEY]?.trim()) {
  launchWorkerEntry().catch((error: unknown) => {
    console.error(`[UVT Worker Entry] ${String(error)}`);
    process.exit(1);
  });
} else {
  void startApplication();
}
