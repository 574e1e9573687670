import { SandboxWatcher } from './sandbox-watcher.ts';
import { SensitiveDialogs } from './sensitive-dialogs.tsx';

export function SecurityDialogs() {
  return (
    <>
      <SandboxWatcher />
      <SensitiveDialogs />
    </>
  );
}
