import { guardCurrentIdentity } from '#main/auth/identity/scope.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { onCliRunEnded } from '../road/transports.ts';
import { CommandHookRuntime, type CommandOwner } from './command-hooks.ts';
import { resolveCommandHooks } from './hook-rules.ts';

const runtime = new CommandHookRuntime({
  getHooks: () => resolveCommandHooks(AppProfile.connectors.commandHooks()),
  log: createCategoryLogger('CommandHooks'),
});

/**
 * Shows what the agent creates with command-line tools, until disposed. Only tools that this application has run count:
 * any command can print that it has created a page.
 */
export function startCommandHooks(): Dispose {
  return onCliRunEnded(({ invocation, run: { exitCode, error, stdout } }) => {
    void runtime.handle(ownerOf(invocation.call), {
      line: invocation,
      isFailed: exitCode !== 0 || error !== undefined,
      readOutput: () => stdout.toString(),
    });
  });
}

function ownerOf({ subChatId }: { subChatId: string }): CommandOwner {
  const assertCurrent = guardCurrentIdentity();
  return {
    key: subChatId,
    async openPage(url) {
      const { openPageBesideTask } = await import('./open-page.ts');
      assertCurrent();
      await openPageBesideTask({ subChatId }, url);
    },
  };
}
