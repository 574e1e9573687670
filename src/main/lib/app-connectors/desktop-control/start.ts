import path from 'node:path';
import * as z from 'zod';
import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getDeviceUserDataDir } from '#main/lib/data/paths/path-manager.ts';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import { getSetting, setSetting } from '#main/lib/data/settings/settings.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import type { AsyncDispose } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import { connectionFileName } from './server/connection-file.ts';
import { DesktopControlSwitch } from './switch.ts';

const log = createCategoryLogger('DesktopControl');

/** Whether other programs may act for this user. It is off until the user has agreed to a warning. */
const desktopControlSetting = defineSetting({
  key: 'desktopControl',
  schema: z.object({ enabled: z.boolean() }),
  default: { enabled: false },
  scope: 'identity',
});

const getDirectory = (): string => path.join(getDeviceUserDataDir(), 'desktop-control');

/** Returns whether the user who is signed in now has agreed. The consent of one user never counts for another. */
function isEnabled(): boolean {
  const { scope, pausedScope } = getAuthManagerV2().getLocalIdentityStatus();
  // A pause refuses calls, but it must not make running tasks forgotten.
  const user = scope ?? pausedScope;
  if (!user) return false;
  return runWithChatIdentityScope(user, () => getSetting(desktopControlSetting).enabled);
}

export const desktopControl = new DesktopControlSwitch({
  isEnabled,
  setEnabled: (enabled) => setSetting(desktopControlSetting, { enabled }),
  // The interface loads only for users who have it on.
  open: async () =>
    (await import('./desktop-control.ts')).openDesktopControl(getDirectory(), isEnabled),
});

/** Opens the control interface while a user who has switched it on is signed in. */
export async function startDesktopControl(): Promise<AsyncDispose> {
  const follow = () =>
    desktopControl.follow().catch((error: unknown) => {
      log.error('Failed to start or stop desktop control', { error: errorMessage(error) });
    });
  const unsubscribe = getAuthManagerV2().onLocalIdentityStatusChanged(() => void follow());
  await follow();
  return () => {
    unsubscribe();
    return desktopControl.close();
  };
}

/** Returns the command that other agents start as an MCP server. */
export function getDesktopControlCommand(): { command: string; args: string[] } {
  const client = path.join(applicationDirectory(), 'dist/desktop-control/client.js');
  return {
    command: process.execPath,
    args: [client, path.join(getDirectory(), connectionFileName)],
  };
}
