import { callWithAnswer } from '#main/lib/desktop/harmony/bridge-call.ts';
import type { HarmonyBridge } from '#main/lib/system/platform/arkts-bridge.ts';
import { errorMessage } from '#shared/errors.ts';
import type { SystemBrowserBridge } from './automation/browser-automation.ts';

const answerTimeoutMs = 15_000;

/** Reaches the system's browser through the HarmonyOS host, which answers 0 once the browser has taken the request. */
export function createNativeBrowserBridge(callBridge: HarmonyBridge): SystemBrowserBridge {
  const call = async (name: string, argument: string): Promise<void> => {
    const failure = await callWithAnswer<string | undefined>({
      callBridge,
      name: `BrowserAgentAdapter.${name}`,
      args: [argument],
      timeoutMs: answerTimeoutMs,
      toAnswer: (code) => (code === 0 ? undefined : `The system browser answered ${String(code)}`),
      onTimeout: () => 'The system browser does not answer',
      onFailure: errorMessage,
    });
    if (failure) throw new Error(failure);
  };
  return {
    start: (task) => call('StartAutomation', JSON.stringify(task)),
    cancel: (runId) => call('CancelAutomation', runId),
  };
}
