import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import {
  ChartColumn,
  Ellipsis,
  FileDown,
  MessageSquare,
  Pencil,
  Printer,
  Trash2,
} from 'lucide-react';
import { useState } from 'react';
import { confirm } from '#renderer/platform/design/confirm.tsx';
import { failureText } from '#renderer/platform/design/failure-text.ts';
import { TextField } from '#renderer/platform/design/field.tsx';
import { FormDialog } from '#renderer/platform/design/form-dialog.tsx';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { Menu, type MenuEntry } from '#renderer/platform/design/menu.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { EmptyState, ErrorState } from '#renderer/platform/design/states.tsx';
import { toast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useSubscription } from '#renderer/platform/rpc/use-subscription.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import type { OpenDashboard } from '#shared/dashboards/records.ts';
import { DashboardContentView, preloadCharts } from './content/dashboard-content.tsx';
import { CoverMaker } from './cover.tsx';
import { OwnPage } from './own-page.tsx';
import { Paper, printPaper, type PaperPage } from './paper.tsx';
import { formatMoment, RefreshMenu, RefreshState } from './refresh.tsx';

interface DashboardProps {
  id: string;
  /** The task beside which it is shown, if any. */
  shownIn?: string;
  onNamed?: (name: string) => void;
  onDeleted: () => void;
}

const failureTexts = { notFound: 'dashboards.gone', readFailed: 'dashboards.unreadable' } as const;

/** Reads a dashboard while the code that draws it loads. */
export function useDashboard(id: string) {
  const { dashboards } = useRpc();
  return useQuery({
    queryKey: dashboards.get.queryOptions({ id }).queryKey,
    async queryFn(): Promise<OpenDashboard> {
      const [dashboard] = await Promise.all([dashboards.get.query({ id }), preloadCharts()]);
      return dashboard;
    },
    refetchOnMount: 'always',
  });
}

/** Shows a dashboard with its menus, and follows its changes. */
export function Dashboard({ id, shownIn, onNamed, onDeleted }: DashboardProps) {
  const { dashboards } = useRpc();
  const queryClient = useQueryClient();
  const { data, error, refetch } = useDashboard(id);
  useSubscription(dashboards.onChanged, undefined, {
    onData(change: { id: string }) {
      if (change.id === id) void queryClient.invalidateQueries(dashboards.get.queryFilter());
    },
  });
  if (error) {
    return <ErrorState error={error} texts={failureTexts} onRetry={() => void refetch()} />;
  }
  if (!data) {
    return (
      <div className="p-5">
        <SkeletonLines label={t('design.loading')} />
      </div>
    );
  }
  return (
    <div className="flex min-h-0 flex-1 flex-col">
      <Toolbar dashboard={data} shownIn={shownIn} onNamed={onNamed} onDeleted={onDeleted} />
      <Body dashboard={data} />
      <CoverMaker dashboard={data} />
    </div>
  );
}

function Body({ dashboard: { id, name, content, hasOwnPage } }: { dashboard: OpenDashboard }) {
  if (hasOwnPage) return <OwnPage id={id} name={name} />;
  if (!content) {
    return <EmptyState icon={ChartColumn} title={name} text={t('dashboards.unreadable')} />;
  }
  return (
    <div className="min-h-0 flex-1 overflow-y-auto">
      <div className="mx-auto w-full max-w-5xl px-5 pt-1 pb-8">
        <DashboardContentView content={content} />
      </div>
    </div>
  );
}

type ToolbarProps = { dashboard: OpenDashboard } & Omit<DashboardProps, 'id'>;

function Toolbar({ dashboard, shownIn, onNamed, onDeleted }: ToolbarProps) {
  const { id, name, updatedAt, chatId, content, refresh } = dashboard;
  const { dashboards } = useRpc();
  const queryClient = useQueryClient();
  const [isRenaming, setIsRenaming] = useState(false);
  const [output, setOutput] = useState<'print' | 'save'>();
  const remove = useMutation({
    ...dashboards.delete.mutationOptions(),
    onSuccess() {
      // The list would show the deleted dashboard until it has loaded again.
      queryClient.removeQueries(dashboards.list.queryFilter());
      onDeleted();
    },
  });
  const save = useMutation({
    ...dashboards.export.mutationOptions(),
    onSuccess: (file) => file && toast.success(t('dashboards.exported', { name: file })),
  });
  const askToDelete = async (): Promise<void> => {
    const isAgreed = await confirm({
      title: t('dashboards.delete.title', { name }),
      text: t('dashboards.delete.text'),
      action: t('dashboards.delete'),
      isDangerous: true,
    });
    if (isAgreed) remove.mutate({ id });
  };
  const finish = (page: PaperPage): void => {
    setOutput(undefined);
    if (output === 'save') save.mutate({ name, ...page });
    else printPaper(page);
  };
  const isElsewhere = chatId !== null && chatId !== shownIn;
  const entries: MenuEntry[] = [
    ...(isElsewhere
      ? [
          {
            label: t('dashboards.openTask'),
            icon: MessageSquare,
            onSelect: () => void mainNavigation.navigate({ type: 'chat', chatId }),
          },
        ]
      : []),
    { label: t('dashboards.rename'), icon: Pencil, onSelect: () => setIsRenaming(true) },
    ...(content
      ? [
          { label: t('dashboards.print'), icon: Printer, onSelect: () => setOutput('print') },
          { label: t('dashboards.export'), icon: FileDown, onSelect: () => setOutput('save') },
        ]
      : []),
    'separator',
    {
      label: t('dashboards.delete'),
      icon: Trash2,
      isDangerous: true,
      onSelect: () => void askToDelete(),
    },
  ];
  return (
    <div className="flex shrink-0 items-center gap-1 py-1.5 pr-3 pl-5">
      <div className="flex min-w-0 flex-1 flex-wrap items-center gap-x-3 text-small text-muted">
        {updatedAt && <span>{t('dashboards.updated', { time: formatMoment(updatedAt) })}</span>}
        {refresh && <RefreshState refresh={refresh} />}
      </div>
      <RefreshMenu dashboard={dashboard} />
      <Menu entries={entries} align="end">
        <IconButton icon={Ellipsis} label={t('dashboards.options')} />
      </Menu>
      {isRenaming && (
        <RenameDialog
          id={id}
          name={name}
          onClose={() => setIsRenaming(false)}
          onRenamed={onNamed}
        />
      )}
      {output && content && <Paper name={name} content={content} onDrawn={finish} />}
    </div>
  );
}

interface RenameDialogProps {
  id: string;
  name: string;
  onRenamed?: (name: string) => void;
  onClose: () => void;
}

function RenameDialog({ id, name: stored, onRenamed, onClose }: RenameDialogProps) {
  const [name, setName] = useState(stored);
  const rename = useMutation({
    ...useRpc().dashboards.rename.mutationOptions(),
    meta: { showsFailure: true },
    onSuccess(_result, renamed) {
      onRenamed?.(renamed.name);
      onClose();
    },
  });
  return (
    <FormDialog
      title={t('dashboards.rename.title')}
      action={t('dashboards.rename')}
      error={rename.error ? failureText(rename.error) : undefined}
      isBusy={rename.isPending}
      canSubmit={name.trim() !== ''}
      onSubmit={() => rename.mutate({ id, name: name.trim() })}
      onClose={onClose}
    >
      <TextField
        label={t('dashboards.name')}
        maxLength={200}
        value={name}
        onChange={({ target }) => setName(target.value)}
      />
    </FormDialog>
  );
}
