import { useMutation, useQuery } from '@tanstack/react-query';
import { useAtom } from 'jotai';
import { Import, X } from 'lucide-react';
import { useState } from 'react';
import * as z from 'zod/mini';
import { useFeatureFlag } from '#renderer/platform/configuration/feature-flags.ts';
import { Button } from '#renderer/platform/design/button.tsx';
import { Card } from '#renderer/platform/design/card.tsx';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { joinNames } from '#renderer/platform/locale/format.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useSubscription } from '#renderer/platform/rpc/use-subscription.ts';
import { storedAtom } from '#renderer/platform/storage/page-storage.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import { useTour } from '#renderer/platform/workbench/use-tour.ts';
import { oldDataFlag } from '#shared/data-import/flag.ts';
import type { ImportRun } from '#shared/data-import/import-page.ts';
import { OLD_ACCOUNT_SOURCE } from '#shared/data-import/old-account.ts';

const isAnsweredAtom = storedAtom('data-import-offered', z.boolean(), false);

/** Tells new users once that their earlier work can come along, and later that an import has ended. */
export default function ImportOffer() {
  const [isAnswered, setIsAnswered] = useAtom(isAnsweredAtom);
  const [run, setRun] = useState<ImportRun | null>(null);
  const { isSeen } = useTour();
  const isDue = !isAnswered && isSeen === true;
  const { migration } = useRpc();
  const { data: sources = [] } = useQuery({
    ...migration.listSources.queryOptions(),
    enabled: isDue,
  });
  useSubscription(migration.onDataImportProgress, undefined, { onData: setRun });
  const forget = useMutation(migration.controlDataImport.mutationOptions());
  const hasOldData = useFeatureFlag(oldDataFlag);
  // Users choose by themselves to bring along another account.
  const names = sources.flatMap(({ id, name }) => (id === OLD_ACCOUNT_SOURCE ? [] : [name]));
  if (hasOldData) names.push(t('selectiveMigration.source'));
  if (run?.state === 'ended') {
    const title = run.outcome.failure ? 'dataImport.ended' : 'dataImport.done';
    return (
      <OfferCard
        title={t(title, { name: run.sourceName })}
        text={t('dataImport.ended.text')}
        action={t('dataImport.ended.open')}
        closeLabel={t('common.close')}
        onClose={() => forget.mutate('close')}
      />
    );
  }
  if (run || !isDue || names.length === 0) return null;
  return (
    <OfferCard
      title={t('dataImport.offer', { name: joinNames(names) })}
      text={t('dataImport.offer.text')}
      action={t('dataImport.offer.open')}
      onOpen={() => setIsAnswered(true)}
      closeLabel={t('dataImport.offer.close')}
      onClose={() => setIsAnswered(true)}
    />
  );
}

interface OfferCardProps {
  title: string;
  text: string;
  /** Opens the page of the data import. */
  action: string;
  onOpen?: () => void;
  closeLabel: string;
  onClose: () => void;
}

function OfferCard({ title, text, action, onOpen, closeLabel, onClose }: OfferCardProps) {
  const open = (): void => {
    onOpen?.();
    mainNavigation.navigate({ type: 'settings', page: 'data-import' });
  };
  return (
    <Card className="mb-3 flex items-start gap-3 py-2.5 pr-2 pl-3.5">
      <Import size={16} className="mt-1 shrink-0 text-muted" aria-hidden />
      <div className="min-w-0 flex-1 py-0.5">
        <p className="font-medium wrap-anywhere">{title}</p>
        <p className="text-small text-muted">{text}</p>
        <Button size="small" className="mt-2" onClick={open}>
          {action}
        </Button>
      </div>
      <IconButton icon={X} label={closeLabel} onClick={onClose} />
    </Card>
  );
}
