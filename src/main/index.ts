import { startApplication } from './entry-app.ts';
import { launchWorkerEntry, WORKER_ENTRY_ENV_KEY } from './startup/entry/worker-entry.ts';

// Every process of the application starts here. This module decides the process's role.
if (process.env[WORKER_ENTRY_ENV_KEY]?.trim()) {
  launchWorkerEntry().catch((error: unknown) => {
    console.error(`[UVT Worker Entry] ${String(error)}`);
    process.exit(1);
  });
} else {
  void startApplication();
}
