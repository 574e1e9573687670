import type { Dispose } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { RemoteControlService } from './remote-control-service.ts';

interface ServiceHolder {
  /** Returns the service if it exists. */
  peekService: () => Pick<RemoteControlService, 'enable' | 'shutdown'> | undefined;
  getService: () => Pick<RemoteControlService, 'enable' | 'shutdown'>;
}

interface Switches {
  /** Returns whether the user has switched remote control on. */
  isEnabled: () => boolean;
  log: CategoryLogger;
}

interface Policy {
  /** Returns whether an organisation forbids remote control. */
  isDisabled: () => boolean;
  onChanged: (listener: () => void) => Dispose;
}

/** Stops and restores remote control as the organisation's policy changes, until disposed. */
export function registerRcPolicyReconcile(
  { peekService, getService }: ServiceHolder,
  { isEnabled, isDisabled, onChanged, log }: Switches & Policy,
): Dispose {
  let wasDisabled = isDisabled();
  const apply = async (disabled: boolean): Promise<void> => {
    try {
      if (disabled) await getService().shutdown();
      else await getService().enable();
      log.info(
        disabled
          ? 'RC lifecycle stopped by organization policy'
          : 'RC lifecycle restored after organization policy withdrawal',
      );
    } catch (error) {
      const direction = disabled ? 'disable' : 'enable';
      log.warn('RC lifecycle policy reconcile failed', { direction, error: errorMessage(error) });
    }
  };
  return onChanged(() => {
    const disabled = isDisabled();
    if (disabled === wasDisabled) return;
    wasDisabled = disabled;
    if (disabled ? peekService() : isEnabled()) void apply(disabled);
  });
}

/** Starts remote control in the background if the user has switched it on. It needs accounts that share their data. */
export function bootstrapRemoteControlIfEnabled(
  { getService }: Pick<ServiceHolder, 'getService'>,
  { isEnabled, log, owner }: Switches & { owner: LocalIdentityScope | undefined },
): void {
  if (owner) {
    log.info('Skipping remote control startup in local identity phase 1A');
    return;
  }
  if (!isEnabled()) return;
  log.info('RC enabled on startup; auto-registering in background');
  getService()
    .enable()
    .catch((error: unknown) =>
      log.warn('RC auto-register on startup failed', { error: errorMessage(error) }),
    );
}
