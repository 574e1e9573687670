import { guardCurrentIdentity } from '#main/auth/identity/scope.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import {
  type BrowserCloudSource,
  getInAppBrowserSessionKey,
  type InAppBrowserSessionRef,
} from '#shared/in-app-browser/session-ref.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { onCliRunEnded } from '../road/transports.ts';
import { CommandHookRuntime, type CommandOwner } from './command-hooks.ts';
import { resolveCommandHooks } from './hook-rules.ts';

const runtime = new CommandHookRuntime({
  getHooks: () => resolveCommandHooks(AppProfile.connectors.commandHooks()),
  log: createCategoryLogger('CommandHooks'),
});

/** Shows what the agent creates with command-line tools, until disposed. */
export function startCommandHooks(): Dispose {
  return onCliRunEnded(({ invocation, run: { exitCode, error, stdout } }) => {
    const { subChatId } = invocation.call;
    void runtime.handle(ownerOf({ subChatId }), {
      line: invocation,
      isFailed: exitCode !== 0 || error !== undefined,
      readOutput: () => stdout.toString(),
    });
  });
}

/** Does the same for a shell command that has succeeded in a task in the background. */
export async function handleBackgroundCommand(
  cloudSource: BrowserCloudSource,
  { text, output }: { text: string; output: string },
): Promise<void> {
  if (!runtime.hasHooksFor((command) => text.includes(command))) return;
  const owner = ownerOf({ cloudSource });
  const { parseObservedCliCommand } = await import('./shell-command.ts');
  const line = parseObservedCliCommand(text);
  if (line) await runtime.handle(owner, { line, readOutput: () => output });
}

function ownerOf(session: InAppBrowserSessionRef): CommandOwner {
  const assertCurrent = guardCurrentIdentity();
  return {
    key: getInAppBrowserSessionKey(session),
    async openPage(url) {
      const { openPageBesideTask } = await import('./open-page.ts');
      assertCurrent();
      await openPageBesideTask(session, url);
    },
  };
}
