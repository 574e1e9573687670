import { useMutation, useQuery } from '@tanstack/react-query';
import { ArrowLeft } from 'lucide-react';
import { useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { Dialog } from '#renderer/platform/design/dialog.tsx';
import { List, ListRow } from '#renderer/platform/design/list.tsx';
import { Notice } from '#renderer/platform/design/notice.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { ErrorState } from '#renderer/platform/design/states.tsx';
import { formatSize } from '#renderer/platform/locale/format.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { FeedbackPackage } from '#shared/diagnostics/feedback.ts';
import { useFeedbackRpc } from './delivery-context.ts';

interface PackageReaderProps {
  collected: FeedbackPackage;
  onClose: () => void;
}

/** Shows the diagnostic data exactly as it would be sent. */
export function PackageReader({ collected, onClose }: PackageReaderProps) {
  const { packageId, fileCount, size, errors } = collected;
  const { auth } = useFeedbackRpc();
  const [name, setName] = useState<string>();
  const files = useQuery(auth.feedbackPackageFiles.queryOptions({ packageId }));
  const openElsewhere = useMutation(auth.feedbackPackageOpen.mutationOptions());
  return (
    <Dialog
      isOpen
      onClose={onClose}
      width="wide"
      title={name ?? t('feedback.package')}
      description={
        name === undefined
          ? t('feedback.package.size', { count: fileCount, size: formatSize(size) })
          : undefined
      }
      footer={
        <>
          {name !== undefined && (
            <Button icon={ArrowLeft} className="mr-auto" onClick={() => setName(undefined)}>
              {t('feedback.package.back')}
            </Button>
          )}
          <Button
            isBusy={openElsewhere.isPending}
            onClick={() => openElsewhere.mutate({ packageId })}
          >
            {t('feedback.package.open')}
          </Button>
        </>
      }
    >
      {name !== undefined && <FileText packageId={packageId} name={name} />}
      <div hidden={name !== undefined}>
        {errors.length > 0 && <Notice tone="info">{t('feedback.package.incomplete')}</Notice>}
        {files.isPending && <SkeletonLines label={t('design.loading')} />}
        {files.error && <ErrorState error={files.error} onRetry={() => void files.refetch()} />}
        {files.data && (
          <List label={t('feedback.package.files')} isLabelHidden>
            {files.data.map((file) => (
              <ListRow
                key={file.name}
                title={file.name}
                text={formatSize(file.size)}
                onOpen={() => setName(file.name)}
              />
            ))}
          </List>
        )}
      </div>
    </Dialog>
  );
}

function FileText({ packageId, name }: { packageId: string; name: string }) {
  const { auth } = useFeedbackRpc();
  const { data, error } = useQuery({
    ...auth.feedbackPackageText.queryOptions({ packageId, name }),
    gcTime: 0,
  });
  if (error) return <ErrorState error={error} />;
  if (!data) return <SkeletonLines label={t('design.loading')} />;
  if (data.text === null) return <p className="text-muted">{t('feedback.package.binary')}</p>;
  return (
    <>
      {data.isCut && <Notice tone="info">{t('feedback.package.cut')}</Notice>}
      <pre
        tabIndex={0}
        aria-label={name}
        className="selectable font-mono text-small wrap-anywhere whitespace-pre-wrap"
      >
        {data.text}
      </pre>
    </>
  );
}
