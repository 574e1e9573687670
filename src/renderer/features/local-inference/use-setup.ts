import { useState } from 'react';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { useSubscription } from '#renderer/platform/rpc/use-subscription.ts';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import type { LocalInferenceSetup } from '#shared/local-inference/setup-state.ts';
import { localModelFailures } from './failures.ts';

/** Opens the set-up dialog, or says why it cannot. */
export function openLocalModelSetup(): void {
  commandRegistry
    .execute(RENDERER_COMMANDS.LOCAL_INFERENCE_SETUP_OPEN)
    .catch((error: unknown) => showErrorToast(error, localModelFailures));
}

/** Follows the set-up of the model on this device. Returns undefined until the main process has answered. */
export function useLocalModelSetup(): LocalInferenceSetup | undefined {
  const [setup, setSetup] = useState<LocalInferenceSetup>();
  useSubscription(useRpc().localInference.watch, undefined, { onData: setSetup });
  return setup;
}
