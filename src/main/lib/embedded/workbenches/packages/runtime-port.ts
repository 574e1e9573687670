import type { Dispose } from '#shared/async/disposable.ts';
import type { WorkbenchRuntimePort } from './types.ts';

let runtime: WorkbenchRuntimePort | undefined;

/** Lets installations stop and start the code of packages. */
export function connectWorkbenchRuntime(port: WorkbenchRuntimePort): Dispose {
  runtime = port;
  return () => {
    if (runtime === port) runtime = undefined;
  };
}

export function getWorkbenchRuntime(): WorkbenchRuntimePort | undefined {
  return runtime;
}
