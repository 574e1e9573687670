import { useMutation } from '@tanstack/react-query';
import type { BrowserDrivePlatform } from './browser-drive-platform.ts';

export interface DialogProps {
  platform: BrowserDrivePlatform;
  onClose: () => void;
}

/** Runs a change of the drive, shows the result, and closes the dialog that asked for it. */
export function useDriveChange<Input>(
  { platform, onClose }: DialogProps,
  change: (input: Input) => Promise<unknown>,
) {
  return useMutation({
    meta: { showsFailure: true },
    mutationFn: async (input: Input) => {
      await change(input);
      await platform.reload();
    },
    onSuccess: onClose,
  });
}
