import { useEffect, useState } from 'react';
import { getDesktopApi } from '#renderer/platform/desktop/desktop-api.ts';
import type { DesktopApi } from '../../../page-bridge/desktop-api.ts';

const retryDelayMs = 1000;

type AnnouncementSwitch = Pick<
  DesktopApi,
  'getFeatureAnnouncementDisabled' | 'onFeatureAnnouncementUpdated'
>;

/** Returns whether the account must not see feature announcements. It is true until the switch is known. */
export function useFeatureAnnouncementBlocked(
  account: string,
  desktop: Partial<AnnouncementSwitch> = getDesktopApi(),
): boolean {
  const [known, setKnown] = useState<{ account: string; isDisabled: boolean | null }>();
  const { getFeatureAnnouncementDisabled: read, onFeatureAnnouncementUpdated: subscribe } = desktop;
  useEffect(() => {
    let isSettled = false;
    let retry: ReturnType<typeof setTimeout> | undefined;
    const settle = (isDisabled: boolean | null): void => {
      isSettled = true;
      clearTimeout(retry);
      setKnown({ account, isDisabled });
    };
    const unsubscribe = subscribe?.(({ disabled }) => settle(disabled));
    const readOnce = (): void => {
      read?.().then(
        (isDisabled) => {
          if (!isSettled) settle(isDisabled);
        },
        () => {
          if (!isSettled) retry = setTimeout(readOnce, retryDelayMs);
        },
      );
    };
    readOnce();
    return () => {
      isSettled = true;
      clearTimeout(retry);
      unsubscribe?.();
    };
  }, [account, read, subscribe]);
  return known?.account !== account || known.isDisabled !== false;
}
