import { SandboxNotice } from './sandbox-notice.ts';
import { SensitiveDialogs } from './sensitive-dialogs.tsx';

export function SecurityDialogs() {
  return (
    <>
      <SandboxNotice />
      <SensitiveDialogs />
    </>
  );
}
