import * as z from 'zod';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import { setSetting } from '#main/lib/data/settings/settings.ts';
import { t } from '#main/lib/desktop/language.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { shellEnvironmentChoice } from '../../shell/execution-environment.ts';
import { vzxService } from '../../shell/sandbox-service.ts';
import {
  isVzxStrictReadControlEnabled,
  isStrictReadControlManaged,
} from '#main/lib/security/security-settings.ts';
import { recoverSandboxHost } from './recovery.ts';
import { SandboxEnablement } from './sandbox-enablement.ts';

/** True from the moment when the application has switched the sandbox on until the user has seen the notice. */
export const sandboxNoticeSetting = defineSetting({
  key: 'internal:sandboxNotice',
  schema: z.boolean(),
  default: false,
  scope: 'device',
});
const noticeChanged = new Emitter();
export const onSandboxNoticeChanged = noticeChanged.on;

let enablement: SandboxEnablement | undefined;

export function getSandboxEnablement(): SandboxEnablement {
  const log = createCategoryLogger('Sandbox');
  const requestElevation = (): void => getSandboxEnablement().requestElevationConfirmation();
  enablement ??= new SandboxEnablement({
    platform: process.platform,
    choice: shellEnvironmentChoice,
    sandbox: vzxService,
    recovery: {
      recover: (fault, steps) => recoverSandboxHost(fault, steps, { requestElevation, log }),
    },
    notifyEnabled() {
      setSetting(sandboxNoticeSetting, true);
      noticeChanged.emit();
    },
    notifyFallback: (reason) =>
      void getShell().notifications.show({
        title: t('sandbox.fallback.title'),
        body: t('sandbox.fallback.text', { reason }),
      }),
    log,
  });
  return enablement;
}

/** Returns everything that the settings show about the sandbox. */
export function readSandboxStatus() {
  const status = shellEnvironmentChoice.getShellExecutionEnvironmentStatus();
  return {
    ...status,
    /** False where no real computer has run it yet. */
    isTried: process.platform === 'linux',
    remedy: status.sandbox.available ? undefined : vzxService.backend.getRemedy?.(),
    strictReadControl: {
      enabled: isVzxStrictReadControlEnabled(),
      managed: isStrictReadControlManaged(),
    },
    elevationPrompt: getSandboxEnablement().getElevationPrompt(),
  };
}
