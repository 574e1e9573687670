import { useEffect, useState } from 'react';
import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import { CodedError } from '#shared/errors.ts';

const SetupDialog = lazyWithTexts(() => import('./setup-dialog.tsx'));

/** Opens the set-up dialog when another feature asks for it. */
export function LocalModelDialogHost() {
  const { localInference } = useRpc();
  const [isOpen, setIsOpen] = useState(false);
  useEffect(
    () =>
      commandRegistry.register(RENDERER_COMMANDS.LOCAL_INFERENCE_SETUP_OPEN, async () => {
        const { available } = await localInference.getDebugSettings.query();
        if (!available) throw new CodedError('LOCAL_RUNTIME_UNAVAILABLE');
        setIsOpen(true);
      }),
    [localInference],
  );
  return isOpen && <SetupDialog onClose={() => setIsOpen(false)} />;
}
