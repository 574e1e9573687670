import { connectWorkbenchRuntime } from '../packages/runtime-port.ts';
import { getChatSessions } from '#main/lib/chat-sessions/chat-sessions.ts';
import type { AsyncDispose, Dispose } from '#shared/async/disposable.ts';
import { registerWorkbenchTurns } from './turns.ts';
import {
  getIdentityWorkbenchRuntime,
  rovodizEdkHookRegistry,
  stopIdentityWorkbenchRuntimes,
  workbenchRuntimePort,
} from './workbench-service.ts';

/** Lets installations reach running packages. Disposing it ends the processes of all packages. */
export function startWorkbenchRuntimes(): AsyncDispose {
  const disconnect = connectWorkbenchRuntime(workbenchRuntimePort);
  return async () => {
    disconnect();
    await stopIdentityWorkbenchRuntimes();
  };
}

/** Lets turns use the workbench packages of their conversations. */
export function startWorkbenchTurns(): Dispose {
  return registerWorkbenchTurns(getChatSessions().extensions, {
    getRuntime: getIdentityWorkbenchRuntime,
    hooks: rovodizEdkHookRegistry,
  });
}
