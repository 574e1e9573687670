import { AppWindow, RotateCw } from 'lucide-react';
import { useEffect, useEffectEvent, useRef } from 'react';
import {
  type AppUnavailableReason,
  useAppModuleState,
} from '#renderer/platform/app-views/module-state.ts';
import { Button } from '#renderer/platform/design/button.tsx';
import { EmptyState } from '#renderer/platform/design/states.tsx';
import { Status } from '#renderer/platform/design/status.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';

const texts = {
  failed: { title: 'panel.view.unavailable', text: 'panel.view.unavailable.text' },
  stopped: { title: 'panel.view.stopped', text: 'panel.view.stopped.text' },
  released: { title: 'nkapps.released', text: 'nkapps.released.text' },
  'not-installed': { title: 'nkapps.notInstalled', text: 'nkapps.notInstalled.text' },
  disabled: { title: 'nkapps.disabled', text: 'nkapps.disabled.text' },
  incompatible: { title: 'nkapps.incompatible', text: 'nkapps.incompatible.text' },
  'no-access': { title: 'nkapps.noAccess', text: 'nkapps.noAccess.text' },
  'activation-failed': { title: 'nkapps.activationFailed', text: 'nkapps.activationFailed.text' },
} as const;

const isExplained = (reason: AppUnavailableReason): reason is keyof typeof texts & typeof reason =>
  Object.hasOwn(texts, reason);

interface ViewProblemProps {
  appId: string | undefined;
  /** True if the view was there, and its application has ended it. */
  hasStopped: boolean;
  /** True if the view ends when the user opens its file in another program. */
  releasesFile?: boolean;
  /** Why the view could not be opened. */
  failure: string | undefined;
  onRetry: (() => void) | undefined;
}

/** Takes the place of a view while its application gets ready. */
export function ViewPreparation() {
  return (
    <div role="status" className="absolute inset-0 flex animate-late items-center justify-center">
      <Status tone="busy">{t('nkapps.loading')}</Status>
    </div>
  );
}

/** Says why a view is not shown, and loads it as soon as its application can be used again. */
export function ViewProblem(props: ViewProblemProps) {
  const { appId, hasStopped, releasesFile, failure, onRetry } = props;
  const state = useAppModuleState(appId);
  const wasUnavailable = useRef(false);
  const recover = useEffectEvent(() => onRetry?.());
  useEffect(() => {
    if (state.type === 'unavailable') wasUnavailable.current = true;
    if (state.type !== 'ready' || !wasUnavailable.current) return;
    wasUnavailable.current = false;
    recover();
  }, [state.type]);
  if (state.type === 'loading') return <ViewPreparation />;
  const isRefused = failure === 'authorization_incomplete';
  const reason =
    state.type === 'unavailable' && isExplained(state.reason)
      ? state.reason
      : isRefused && 'no-access';
  const ended = releasesFile ? 'released' : 'stopped';
  const { title, text } = texts[reason || (hasStopped ? ended : 'failed')];
  return (
    <div role="alert" className="absolute inset-0 flex">
      <EmptyState icon={AppWindow} title={t(title)} text={t(text)}>
        {reason && appId !== undefined ? (
          <Button onClick={() => mainNavigation.navigate({ type: 'office-apps', id: appId })}>
            {t('nkapps.show')}
          </Button>
        ) : null}
        {onRetry && (
          <Button icon={RotateCw} onClick={onRetry}>
            {t('common.retry')}
          </Button>
        )}
      </EmptyState>
    </div>
  );
}
