import { RenameDialogHost } from './rename-dialog.tsx';
import { TrustedDeviceDialog } from './trusted-device-dialog.tsx';

export function AuthDialogs() {
  return (
    <>
      <RenameDialogHost />
      <TrustedDeviceDialog />
    </>
  );
}
