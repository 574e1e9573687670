import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { Gem, Pencil, RefreshCw, Undo2 } from 'lucide-react';
import { type SubmitEvent, useState } from 'react';
import * as z from 'zod/mini';
import { Button } from '#renderer/platform/design/button.tsx';
import { failureText } from '#renderer/platform/design/failure-text.ts';
import { TextArea } from '#renderer/platform/design/field.tsx';
import { Markdown } from '#renderer/platform/design/markdown/markdown.tsx';
import { Notice } from '#renderer/platform/design/notice.tsx';
import { PageIntro } from '#renderer/platform/design/page-intro.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { EmptyState, ErrorState } from '#renderer/platform/design/states.tsx';
import { Tabs } from '#renderer/platform/design/tabs.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { formatCount, formatDay, formatTime } from '#renderer/platform/locale/format.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useSubscription } from '#renderer/platform/rpc/use-subscription.ts';
import { useKeptText } from '#renderer/platform/storage/use-kept-text.ts';
import { MainHeader } from '#renderer/platform/workbench/main-header.tsx';
import {
  type BrandMemoryView as BrandMemory,
  maxBrandMemoryLength,
} from '#shared/brand-memory/records.ts';
import type { BrandMemoryUpdate } from '#shared/brand-memory/update-schema.ts';
import { BrandDetails } from './brand-details.tsx';

const failureTexts = { conflict: 'brandMemory.conflict' } as const;

/** The text that is being edited, and the revision that it was made from. */
const draftSchema = z.object({ body: z.string(), revision: z.number() });

/** Shows what is known of the user's brand, on two tabs. */
export default function BrandMemoryView() {
  const [tab, setTab] = useState<'details' | 'memory'>('memory');
  return (
    <>
      <MainHeader title={t('brandMemory.title')} />
      <div className="flex min-h-0 flex-1 flex-col overflow-y-auto">
        <div className="mx-auto flex w-full max-w-3xl flex-1 flex-col px-6 pt-2 pb-8">
          <PageIntro text={t('brandMemory.text')} />
          <Tabs
            label={t('brandMemory.tabs')}
            value={tab}
            onChange={setTab}
            tabs={[
              { id: 'memory', label: t('brandMemory.memory'), content: <Memory /> },
              { id: 'details', label: t('brandMemory.details'), content: <BrandDetails /> },
            ]}
          />
        </div>
      </div>
    </>
  );
}

/** The text that agents read. The user can change it or have it updated. */
function Memory() {
  const { brandMemory } = useRpc();
  const queryClient = useQueryClient();
  const { data, error, refetch } = useQuery(brandMemory.get.queryOptions());
  useSubscription(brandMemory.onChanged, undefined, {
    onData: () => void queryClient.invalidateQueries(brandMemory.get.queryFilter()),
  });
  const update = useMutation({
    mutationFn: (request: BrandMemoryUpdate) => brandMemory.update.mutate(request),
    onSuccess(next, { operation }) {
      queryClient.setQueryData(brandMemory.get.queryOptions().queryKey, next);
      if (operation === 'save') setDraft(undefined);
    },
  });
  const [draft, setDraft] = useKeptText({ name: 'brand-memory', schema: draftSchema });
  const edit = (body: string): void => {
    update.reset();
    if (data) setDraft({ body, revision: data.revision });
  };
  return (
    <>
      {!data && !error && <SkeletonLines label={t('design.loading')} />}
      {!data && error && <ErrorState error={error} onRetry={() => void refetch()} />}
      {data && draft && (
        <Editor
          text={draft.body}
          isBusy={update.isPending}
          error={update.error ? failureText(update.error, failureTexts) : undefined}
          onChange={(body) => setDraft({ ...draft, body })}
          onCancel={() => setDraft(undefined)}
          onSave={() =>
            update.mutate({
              operation: 'save',
              body: draft.body,
              expectedRevision: draft.revision,
            })
          }
        />
      )}
      {data && !draft && (
        <Reader
          memory={data}
          isRequesting={update.isPending}
          onEdit={edit}
          onRefresh={() => update.mutate({ operation: 'refresh', expectedRevision: data.revision })}
        />
      )}
    </>
  );
}

interface ReaderProps {
  memory: BrandMemory;
  isRequesting: boolean;
  onEdit: (body: string) => void;
  onRefresh: () => void;
}

function Reader({ memory, isRequesting, onEdit, onRefresh }: ReaderProps) {
  const { body, ownBody, updatedAt, generation } = memory;
  const { job, manualRequestedAt } = generation;
  const isUpdating = isRequesting || manualRequestedAt !== null || job?.status === 'running';
  const changedAt = updatedAt === null ? undefined : new Date(updatedAt);
  const refresh = (
    <Button icon={RefreshCw} isBusy={isUpdating} onClick={onRefresh}>
      {isUpdating ? t('brandMemory.updating') : t('brandMemory.refresh')}
    </Button>
  );
  return (
    <>
      {job?.status === 'failed' && !isUpdating && (
        <Notice tone="warning">{t(`brandMemory.failed.${job.reason ?? 'failed'}`)}</Notice>
      )}
      {body ? (
        <>
          <div className="mb-4 flex flex-wrap items-center gap-2">
            <Button icon={Pencil} onClick={() => onEdit(body)}>
              {t('brandMemory.edit')}
            </Button>
            {refresh}
            {ownBody && ownBody !== body && (
              <Button icon={Undo2} onClick={() => onEdit(ownBody)}>
                {t('brandMemory.restore')}
              </Button>
            )}
            {changedAt && (
              <span className="text-small text-muted">
                {t('brandMemory.updated', {
                  time: t('cron.dayAndTime', {
                    day: formatDay(changedAt),
                    time: formatTime(changedAt),
                  }),
                })}
              </span>
            )}
          </div>
          <Markdown text={body} />
        </>
      ) : (
        <EmptyState icon={Gem} title={t('brandMemory.empty')} text={t('brandMemory.empty.text')}>
          <div className="flex flex-wrap justify-center gap-2">
            <Button icon={Pencil} onClick={() => onEdit(body)}>
              {t('brandMemory.write')}
            </Button>
            {refresh}
          </div>
        </EmptyState>
      )}
    </>
  );
}

interface EditorProps {
  text: string;
  isBusy: boolean;
  error: string | undefined;
  onChange: (text: string) => void;
  onSave: () => void;
  onCancel: () => void;
}

function Editor({ text, isBusy, error, onChange, onSave, onCancel }: EditorProps) {
  const isTooLong = text.length > maxBrandMemoryLength;
  const limit = formatCount(maxBrandMemoryLength);
  const submit = (event: SubmitEvent): void => {
    event.preventDefault();
    if (!isTooLong && !isBusy) onSave();
  };
  return (
    <form className="flex flex-1 flex-col gap-3" onSubmit={submit}>
      <TextArea
        label={t('brandMemory.field')}
        isLabelHidden
        autoFocus
        rows={16}
        className="max-h-none"
        value={text}
        onChange={(event) => onChange(event.target.value)}
        error={isTooLong ? t('brandMemory.tooLong', { limit }) : error}
      />
      <div className="flex justify-end gap-2">
        <Button onClick={onCancel}>{t('common.cancel')}</Button>
        <Button type="submit" kind="primary" isBusy={isBusy} disabled={isTooLong}>
          {t('brandMemory.save')}
        </Button>
      </div>
    </form>
  );
}
