import { atom, getDefaultStore, useAtom } from 'jotai';
import { useEffect, useRef } from 'react';
import { useFeatureFlag } from '#renderer/platform/configuration/feature-flags.ts';
import { useHasSettingsPage } from '#renderer/platform/workbench/window-layout.ts';
import { showErrorToast, toast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useSubscription } from '#renderer/platform/rpc/use-subscription.ts';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import { ACCOUNT_SCREEN_EVENTS } from '#shared/tracking-events/account.ts';
import { useScreenTracking } from '#renderer/platform/identity/use-screen-tracking.ts';

const { USAGE_GUARD_NOTICE_EXP, USAGE_GUARD_ACTION_CLK } = ACCOUNT_SCREEN_EVENTS;

const usageGuardRequestAtom = atom(false);

/** Returns whether the user came to this screen from a warning. Leaving the screen forgets that. */
export function useUsageGuardRequest(): boolean {
  const [isRequested, setIsRequested] = useAtom(usageGuardRequestAtom);
  useEffect(() => () => setIsRequested(false), [setIsRequested]);
  return isRequested;
}

/** Warns when the credits run low. It is mounted only while somebody is signed in. */
export function UsageGuardBanner() {
  return useFeatureFlag('creditWarningEnabled') ? <UsageGuardToasts /> : null;
}

function UsageGuardToasts() {
  const track = useScreenTracking();
  const hasUsagePage = useHasSettingsPage('usage');
  const isActive = useRef(false);
  useEffect(() => {
    isActive.current = true;
    return () => {
      isActive.current = false;
      toast.dismiss('usage-guard-credit');
    };
  }, []);
  useSubscription(useRpc().settings.onUsageGuardNotice, undefined, {
    onData({ kind }: { kind: string }) {
      track({ event_type: USAGE_GUARD_NOTICE_EXP, kind, delivery: 'in-app' });
      toast.warning(t('usageGuard.creditTitle'), {
        id: `usage-guard-${kind}`,
        duration: Infinity,
        closeButton: true,
        classNames: { closeButton: 'order-last mt-1 text-muted' },
        onDismiss() {
          // The toast also reports a removal that the user did not ask for.
          if (isActive.current)
            track({ event_type: USAGE_GUARD_ACTION_CLK, kind, action: 'dismiss' });
        },
        action: hasUsagePage && {
          label: t('usageGuard.creditAction'),
          onClick({ currentTarget }) {
            currentTarget.blur();
            track({ event_type: USAGE_GUARD_ACTION_CLK, kind, action: 'open_settings' });
            getDefaultStore().set(usageGuardRequestAtom, true);
            commandRegistry.execute(RENDERER_COMMANDS.SETTINGS_OPEN, 'usage').catch(showErrorToast);
          },
        },
      });
    },
  });
  return null;
}
