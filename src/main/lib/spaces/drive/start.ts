import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { identitySwitchTasks } from '#main/auth/identity-switch/switch-tasks.ts';
import { onIdentityChanged } from '#main/auth/identity/follow-identity.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { followSpaceDrives } from './space-drives.ts';

/** Ends the transfers and previews of an account when it leaves, until disposed. */
export function startSpaceDrives(): Dispose {
  return followSpaceDrives(({ spaceDriveUploads, spaceAttachmentService, previews }) => {
    const end = (): void =>
      [spaceDriveUploads, spaceAttachmentService, previews].forEach((service) => service.dispose());
    const stopFollowing = onIdentityChanged(getAuthManagerV2(), end);
    const stopCounting = identitySwitchTasks.register({
      count: () => spaceDriveUploads.countRunning(),
      stop: async () => spaceDriveUploads.dispose(),
    });
    return () => disposeAll([stopFollowing, stopCounting, end]);
  });
}
