import type { Dispose } from '#shared/async/disposable.ts';

/** How this copy is installed, and what its updater does. */
interface UpdaterDescription {
  installType: { installType: string };
}

let describe: (() => Promise<UpdaterDescription>) | undefined;

/** Adds the updater's state to diagnostic archives until disposed. */
export function registerUpdaterDescription(read: () => Promise<UpdaterDescription>): Dispose {
  describe = read;
  return () => {
    if (describe === read) describe = undefined;
  };
}

/** Returns undefined if the updater has not started. */
export async function readUpdaterDescription(): Promise<UpdaterDescription | undefined> {
  return describe?.();
}
