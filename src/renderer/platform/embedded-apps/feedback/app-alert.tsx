import { useEffect, useSyncExternalStore } from 'react';
import { ConfirmDialog } from '../../design/confirm.tsx';
import { withLabel } from '../../locale/format.ts';
import { t } from '../../locale/t.ts';
import { countOpenDialogs } from '../../workbench/shortcuts.ts';
import { appFeedback } from './app-feedback.ts';

/** Shows the alert of a view. Whoever shows views renders it once. */
export function AppAlert() {
  const alert = useSyncExternalStore(appFeedback.subscribe, appFeedback.getCurrent);
  const requestId = alert?.requestId;
  useEffect(() => {
    const follow = (): void => {
      const own = appFeedback.getCurrent() ? 1 : 0;
      appFeedback.setPresentationState(countOpenDialogs() > own, !document.hidden);
    };
    if (requestId !== undefined) appFeedback.markAlertShown(requestId);
    follow();
    const observer = new MutationObserver(follow);
    observer.observe(document.body, { childList: true });
    document.addEventListener('visibilitychange', follow);
    return () => {
      observer.disconnect();
      document.removeEventListener('visibilitychange', follow);
    };
  }, [requestId]);
  if (!alert) return null;
  const { appName, input } = alert;
  return (
    <ConfirmDialog
      key={requestId}
      question={{
        title: withLabel(appName, input.message),
        text: input.description,
        action: input.action,
        cancel: input.action === undefined ? t('common.close') : t('common.cancel'),
        answer: (isAgreed) => appFeedback.closeAlert(alert.requestId, isAgreed),
      }}
    />
  );
}
