import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { Button } from '#renderer/platform/design/button.tsx';
import { Card } from '#renderer/platform/design/card.tsx';
import { showErrorToast, toast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useSubscription } from '#renderer/platform/rpc/use-subscription.ts';
import type { SlidesTemplate } from '#shared/slides-templates/records.ts';
import { TemplateSlides } from './template-slides.tsx';
import { failures } from './use-slides-templates.ts';

/** Shows the templates that agents have prepared, until the user saves or discards them. */
export function TemplateDrafts() {
  const { slidesTemplates } = useRpc();
  const drafts = useQuery({
    ...slidesTemplates.listDrafts.queryOptions(),
    refetchOnMount: 'always',
  });
  useSubscription(slidesTemplates.onDraftsChanged, undefined, {
    onData: () => void drafts.refetch(),
  });
  if (!drafts.data?.length) return null;
  return (
    <section className="mb-8">
      <h3 className="mb-2 font-medium">{t('slidesTemplates.drafts')}</h3>
      <ul className="flex flex-col gap-3">
        {drafts.data.map((draft) => (
          <li key={draft.id}>
            <DraftCard draft={draft} />
          </li>
        ))}
      </ul>
    </section>
  );
}

function DraftCard({ draft }: { draft: SlidesTemplate }) {
  const { id, title, description } = draft;
  const { slidesTemplates } = useRpc();
  const queryClient = useQueryClient();
  const refresh = async (): Promise<void> => {
    await Promise.all(
      [slidesTemplates.list, slidesTemplates.listDrafts].map((procedure) =>
        queryClient.invalidateQueries(procedure.queryFilter()),
      ),
    );
  };
  const shared = {
    meta: { showsFailure: true },
    onError: (error: Error) => showErrorToast(error, failures),
    onSettled: refresh,
  };
  const save = useMutation({
    ...slidesTemplates.saveDraft.mutationOptions(),
    ...shared,
    onSuccess: () => toast(t('slidesTemplates.saved', { name: title })),
  });
  const discard = useMutation({ ...slidesTemplates.discardDraft.mutationOptions(), ...shared });
  return (
    <Card className="p-3">
      <div className="mb-3 flex flex-wrap items-center gap-2">
        <div className="min-w-40 flex-1">
          <p className="font-medium wrap-anywhere">{title}</p>
          {description && <p className="text-small wrap-anywhere text-muted">{description}</p>}
        </div>
        <Button isBusy={discard.isPending} onClick={() => discard.mutate({ draft: id })}>
          {t('slidesTemplates.discardDraft')}
        </Button>
        <Button kind="primary" isBusy={save.isPending} onClick={() => save.mutate({ draft: id })}>
          {t('slidesTemplates.saveDraft')}
        </Button>
      </div>
      <div className="max-h-96 overflow-y-auto">
        <TemplateSlides template={draft} />
      </div>
    </Card>
  );
}
