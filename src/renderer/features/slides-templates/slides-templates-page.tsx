import { useMutation, useQueryClient } from '@tanstack/react-query';
import { Download, Ellipsis, Pencil, Plus, Presentation, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { newTaskDraft, useDraftAccess } from '#renderer/platform/composer/draft.ts';
import { Button } from '#renderer/platform/design/button.tsx';
import { cardFrame } from '#renderer/platform/design/card.tsx';
import { classNames } from '#renderer/platform/design/class-names.ts';
import { confirm } from '#renderer/platform/design/confirm.tsx';
import { Dialog } from '#renderer/platform/design/dialog.tsx';
import { failureText } from '#renderer/platform/design/failure-text.ts';
import { TextField } from '#renderer/platform/design/field.tsx';
import { FormDialog } from '#renderer/platform/design/form-dialog.tsx';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { Menu, type MenuEntry } from '#renderer/platform/design/menu.tsx';
import { PageIntro } from '#renderer/platform/design/page-intro.tsx';
import { Picture } from '#renderer/platform/design/picture.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { EmptyState, ErrorState } from '#renderer/platform/design/states.tsx';
import { showErrorToast, toast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { readFailureCode } from '#renderer/platform/rpc/error-classifiers.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import type { SlidesTemplate } from '#shared/slides-templates/records.ts';
import { TemplateDrafts } from './template-drafts.tsx';
import { TemplateSlides } from './template-slides.tsx';
import { failures, titleOf, useSlidesTemplates, withTemplate } from './use-slides-templates.ts';

/** Lets the user add, look at, rename, export and delete slides templates. */
export default function SlidesTemplatesPage() {
  const { slidesTemplates } = useRpc();
  const templates = useSlidesTemplates();
  const [shown, setShown] = useState<SlidesTemplate>();
  const [renamed, setRenamed] = useState<SlidesTemplate>();
  const add = useMutation({
    ...slidesTemplates.add.mutationOptions(),
    meta: { showsFailure: true },
    onSuccess: () => templates.refetch(),
    onError: (error) => showErrorToast(error, failures),
  });
  const own = templates.data?.filter(({ source }) => source === 'user');
  const builtin = templates.data?.filter(({ source }) => source === 'builtin') ?? [];
  const showAll = (label: string, list: readonly SlidesTemplate[]) => (
    <section className="mb-8">
      <h3 className="mb-2 font-medium">{label}</h3>
      <ul className="grid grid-cols-[repeat(auto-fill,minmax(min(14rem,100%),1fr))] gap-3">
        {list.map((template) => (
          <TemplateCard
            key={template.id}
            template={template}
            onShow={() => setShown(template)}
            onRename={() => setRenamed(template)}
          />
        ))}
      </ul>
    </section>
  );
  return (
    <>
      <PageIntro text={t('slidesTemplates.text')}>
        <Button kind="primary" icon={Plus} isBusy={add.isPending} onClick={() => add.mutate()}>
          {t('slidesTemplates.addButton')}
        </Button>
      </PageIntro>
      <TemplateDrafts />
      {templates.isPending && <SkeletonLines label={t('design.loading')} />}
      {templates.isError && (
        <ErrorState error={templates.error} onRetry={() => void templates.refetch()} />
      )}
      {own?.length === 0 && (
        <EmptyState
          icon={Presentation}
          title={t('slidesTemplates.own')}
          text={t('slidesTemplates.empty')}
        />
      )}
      {own && own.length > 0 && showAll(t('slidesTemplates.own'), own)}
      {builtin.length > 0 && showAll(t('slidesTemplates.builtin'), builtin)}
      {shown && <TemplateDialog template={shown} onClose={() => setShown(undefined)} />}
      {renamed && <RenameDialog template={renamed} onClose={() => setRenamed(undefined)} />}
    </>
  );
}

interface TemplateCardProps {
  template: SlidesTemplate;
  onShow: () => void;
  onRename: () => void;
}

function TemplateCard({ template, onShow, onRename }: TemplateCardProps) {
  const { id, description, preview, source } = template;
  const { slidesTemplates } = useRpc();
  const queryClient = useQueryClient();
  const startTask = useStartTask();
  const name = titleOf(template);
  const remove = useMutation({
    ...slidesTemplates.delete.mutationOptions(),
    onSettled: () => queryClient.invalidateQueries(slidesTemplates.list.queryFilter()),
  });
  const save = useMutation({
    ...slidesTemplates.export.mutationOptions(),
    meta: { showsFailure: true },
    onSuccess: () => toast(t('slidesTemplates.exported')),
    onError(error) {
      if (readFailureCode(error) === 'SLIDES_TEMPLATE_EXPORT_CANCELLED') return;
      showErrorToast(error, failures);
    },
  });
  const askToDelete = async (): Promise<void> => {
    const question = {
      title: t('slidesTemplates.delete.title', { name }),
      text: t('slidesTemplates.delete.text'),
      action: t('slidesTemplates.delete'),
      isDangerous: true,
    };
    if (await confirm(question)) remove.mutate({ name: id });
  };
  const entries: MenuEntry[] = [
    { icon: Plus, label: t('slidesTemplates.use'), onSelect: () => startTask(template) },
    {
      icon: Download,
      label: t('slidesTemplates.exportButton'),
      onSelect: () => save.mutate({ name: id }),
    },
  ];
  if (source === 'user') {
    entries.push(
      { icon: Pencil, label: t('slidesTemplates.rename'), onSelect: onRename },
      {
        icon: Trash2,
        label: t('slidesTemplates.delete'),
        isDangerous: true,
        onSelect: () => void askToDelete(),
      },
    );
  }
  return (
    <li className={classNames(cardFrame, 'flex flex-col')}>
      <button
        type="button"
        aria-label={t('slidesTemplates.open', { name })}
        className="flex aspect-video w-full items-center justify-center overflow-hidden rounded-t-card bg-sunken"
        onClick={onShow}
      >
        {preview.imageUrl ? (
          <Picture src={preview.imageUrl} alt="" className="size-full object-cover" />
        ) : (
          <TemplateColors colors={preview.swatches} />
        )}
      </button>
      <div className="flex flex-1 items-start gap-2 py-2 pr-1.5 pl-3">
        <div className="min-w-0 flex-1 py-0.5">
          <p className="truncate font-medium">{name}</p>
          {description && <p className="line-clamp-3 text-small text-muted">{description}</p>}
        </div>
        <Menu align="end" entries={entries}>
          <IconButton icon={Ellipsis} label={t('slidesTemplates.actions', { name })} />
        </Menu>
      </div>
    </li>
  );
}

/** Stands for a template without a picture. */
function TemplateColors({ colors }: { colors: readonly string[] }) {
  if (colors.length === 0) return <Presentation size={24} className="text-muted" aria-hidden />;
  return (
    <span className="flex size-full">
      {colors.map((color, index) => (
        <span key={index} className="flex-1" style={{ backgroundColor: color }} />
      ))}
    </span>
  );
}

interface TemplateDialogProps {
  template: SlidesTemplate;
  onClose: () => void;
}

function TemplateDialog({ template, onClose }: TemplateDialogProps) {
  const startTask = useStartTask();
  return (
    <Dialog
      isOpen
      width="wide"
      title={titleOf(template)}
      description={template.description}
      onClose={onClose}
      footer={
        <Button kind="primary" onClick={() => startTask(template)}>
          {t('slidesTemplates.use')}
        </Button>
      }
    >
      <TemplateSlides template={template} />
    </Dialog>
  );
}

function RenameDialog({ template: { id }, onClose }: TemplateDialogProps) {
  const { slidesTemplates } = useRpc();
  const queryClient = useQueryClient();
  const [name, setName] = useState(id);
  const rename = useMutation({
    ...slidesTemplates.rename.mutationOptions(),
    meta: { showsFailure: true },
    async onSuccess() {
      await queryClient.invalidateQueries(slidesTemplates.list.queryFilter());
      onClose();
    },
  });
  return (
    <FormDialog
      title={t('slidesTemplates.rename.title')}
      action={t('slidesTemplates.rename')}
      isBusy={rename.isPending}
      onSubmit={() => rename.mutate({ name: id, to: name })}
      onClose={onClose}
    >
      <TextField
        label={t('slidesTemplates.name')}
        value={name}
        maxLength={80}
        error={rename.error ? failureText(rename.error, failures) : undefined}
        onChange={({ target }) => setName(target.value)}
      />
    </FormDialog>
  );
}

/** Returns a function that opens a new task with the template attached to its message. */
function useStartTask(): (template: SlidesTemplate) => void {
  const { change } = useDraftAccess(newTaskDraft);
  return (template) => {
    change((draft) => withTemplate(draft, template));
    mainNavigation.navigate({ type: 'new-chat' });
  };
}
