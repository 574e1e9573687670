import { requireChatIdentityScope, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { ShellReporting } from '#platform/agent-sdk/tools/bash.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { condenseShellOutput } from './condense-output.ts';

/** What the shell tool needs from the areas above: the turn queue and the sandbox. */
interface ShellServices {
  findNoticeReceiver: (subChatId: string) => ((notice: string) => void) | undefined;
  resolveBackgroundCommand: (subChatId: string, command: string) => string | undefined;
}

const services: Partial<ShellServices> = {};

export function provideShellServices(provided: Partial<ShellServices>): Dispose {
  Object.assign(services, provided);
  return () => {
    for (const name of Object.keys(provided)) delete services[name as keyof ShellServices];
  };
}

export function getShellReporting(subChatId: string): ShellReporting {
  const scope = requireChatIdentityScope();
  return {
    condenseOutput: condenseShellOutput,
    findNoticeReceiver: () => services.findNoticeReceiver?.(subChatId),
    resolveBackgroundCommand: (command) =>
      runWithChatIdentityScope(scope, () =>
        services.resolveBackgroundCommand?.(subChatId, command),
      ),
  };
}
