import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { useSubscription } from '#renderer/platform/rpc/use-subscription.ts';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import { toBrowserTabToken } from './browser-tab-items.ts';

/** Starts a task about a web page when the user asks for it from the browser. */
export function BrowserTabRequests() {
  const { extensionRelay } = useRpc();
  useSubscription(extensionRelay.tabRequests, undefined, {
    onData(tab: Parameters<typeof toBrowserTabToken>[0]) {
      const text = `${toBrowserTabToken(tab)} `;
      commandRegistry.execute(RENDERER_COMMANDS.TASK_NEW, text).catch(showErrorToast);
    },
  });
  return null;
}
