import { useMutation, useQueryClient } from '@tanstack/react-query';
import { useAtomValue, useSetAtom } from 'jotai';
import { useCallback, useEffect, useRef, useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { Card } from '#renderer/platform/design/card.tsx';
import { Dialog } from '#renderer/platform/design/dialog.tsx';
import { Notice } from '#renderer/platform/design/notice.tsx';
import { Switch } from '#renderer/platform/design/switch.tsx';
import { languageAtom } from '#renderer/platform/locale/language.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { SettingsRow } from '#renderer/platform/workbench/settings-row.tsx';
import type { CrashReportOffer } from '#shared/diagnostics/crash-report.ts';
import type { FeedbackPackage } from '#shared/diagnostics/feedback.ts';
import { useFeedbackRpc, useStaysHere } from './delivery-context.ts';
import { isFeedbackFollowedAtom } from './dialog-state.ts';
import { formatFeedbackTime } from './feedback-time.ts';
import { PackageReader } from './package-reader.tsx';
import { announceSubmission, describeSubmissionFailure } from './submission-result.ts';

interface CrashReportDialogProps {
  crash: CrashReportOffer;
  onClose: () => void;
}

/** Shows what the report of a crash contains, and sends it if the user wants that. */
export function CrashReportDialog({ crash, onClose }: CrashReportDialogProps) {
  const { auth } = useFeedbackRpc();
  const queryClient = useQueryClient();
  const follow = useSetAtom(isFeedbackFollowedAtom);
  const [withMemoryDump, setWithMemoryDump] = useState(false);
  const [isReading, setIsReading] = useState(false);
  const { collected, collect, forget } = useCrashPackage();
  const read = useMutation({
    mutationFn: () => collect(withMemoryDump),
    onSuccess: () => setIsReading(true),
  });
  const send = useMutation({
    mutationFn: () =>
      auth.crashReportSend.mutate({ withMemoryDump, packageId: collected?.packageId }),
    meta: { showsFailure: true },
    onSuccess(result) {
      if (!result.success) return;
      follow(true);
      void queryClient.invalidateQueries(auth.feedbackDeliveries.queryFilter());
      announceSubmission(result);
      onClose();
    },
  });
  const decline = useMutation({ ...auth.crashReportDismiss.mutationOptions(), onSuccess: onClose });
  const { timeZone } = Intl.DateTimeFormat().resolvedOptions();
  const time = formatFeedbackTime(crash.startedAt, useAtomValue(languageAtom), timeZone);
  const staysHere = useStaysHere();
  const problem = describeSubmissionFailure(send);
  return (
    <Dialog
      isOpen
      onClose={onClose}
      title={t(`crashReport.title.${crash.crashed}`)}
      description={t('crashReport.text', { time })}
      footer={
        <>
          <Button isBusy={decline.isPending} onClick={() => decline.mutate()}>
            {t(staysHere ? 'crashReport.discard' : 'crashReport.decline')}
          </Button>
          <Button kind="primary" isBusy={send.isPending} onClick={() => send.mutate()}>
            {t(staysHere ? 'feedback.save' : 'crashReport.send')}
          </Button>
        </>
      }
    >
      {staysHere && <Notice tone="info">{t('feedback.staysHere')}</Notice>}
      <Card className="divide-y divide-line">
        <SettingsRow title={t('feedback.package')} text={t('feedback.package.textWithoutTask')}>
          <Button size="small" isBusy={read.isPending} onClick={() => read.mutate()}>
            {t('feedback.package.read')}
          </Button>
        </SettingsRow>
        {crash.hasMemoryDump && (
          <SettingsRow title={t('crashReport.dump')} text={t('crashReport.dump.text')}>
            <Switch
              label={t('crashReport.dump')}
              isOn={withMemoryDump}
              onChange={(isOn) => {
                setWithMemoryDump(isOn);
                forget();
              }}
            />
          </SettingsRow>
        )}
      </Card>
      {problem && (
        <p role="alert" className="selectable mt-3 wrap-anywhere text-danger">
          {problem}
        </p>
      )}
      {isReading && collected && (
        <PackageReader collected={collected} onClose={() => setIsReading(false)} />
      )}
    </Dialog>
  );
}

/** Collects the data of a report once for each choice, and deletes it with the dialog. */
function useCrashPackage() {
  const rpc = useFeedbackRpc();
  const [collected, setCollected] = useState<FeedbackPackage>();
  const latest = useRef<FeedbackPackage>(undefined);
  const discard = useCallback((): void => {
    const { packageId } = latest.current ?? {};
    latest.current = undefined;
    if (packageId) rpc.auth.feedbackPackageDiscard.mutate({ packageId }).catch(() => {});
    // `rpc.auth` is another object each time, with which every rendering would delete the package.
  }, [rpc]);
  useEffect(() => discard, [discard]);
  const forget = (): void => {
    discard();
    setCollected(undefined);
  };
  const collect = async (withMemoryDump: boolean): Promise<void> => {
    if (latest.current) return;
    latest.current = await rpc.auth.crashReportPackageCreate.mutate({ withMemoryDump });
    setCollected(latest.current);
  };
  return { collected, collect, forget };
}
