import { useMutation, useQueryClient } from '@tanstack/react-query';
import type { inferRouterOutputs } from '@trpc/server';
import { ExternalLink, Link, MessageSquare, Trash2 } from 'lucide-react';
import type { AppRouter } from '#main/rpc/router.ts';
import { confirm } from '#renderer/platform/design/confirm.tsx';
import { CopyButton } from '#renderer/platform/design/copy-button.tsx';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { ListRow } from '#renderer/platform/design/list.tsx';
import { useOpenPage } from '#renderer/platform/workbench/use-open-page.ts';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { formatDay } from '#renderer/platform/locale/format.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';

interface PageRowProps {
  page: inferRouterOutputs<AppRouter>['pages']['list']['pages'][number];
  /** Absent if the account cannot add a host name. */
  onAddHostname?: (domain: string) => void;
}

export function PageRow({ page, onAddHostname }: PageRowProps) {
  const { domain, name, url, accessMode, publishedAt, task } = page;
  const openPage = useOpenPage();
  const deletePage = useDeletePage(page);
  const details = [
    url ?? t('pages.notDeployed'),
    accessMode && t(`pages.access.${accessMode}`),
    publishedAt && formatDay(publishedAt),
  ];
  return (
    <ListRow title={name} text={details.filter(Boolean).join(' · ')}>
      <div className="flex items-center gap-1">
        {url && (
          <>
            <IconButton
              icon={ExternalLink}
              size="small"
              label={t('pages.open', { name })}
              onClick={() => openPage(domain)}
            />
            <CopyButton text={() => url} label={t('pages.copy', { name })} />
          </>
        )}
        {task && (
          <IconButton
            icon={MessageSquare}
            size="small"
            label={t('pages.openTask', { name })}
            onClick={() => mainNavigation.navigate({ type: 'chat', ...task })}
          />
        )}
        {onAddHostname && (
          <IconButton
            icon={Link}
            size="small"
            label={t('pages.hostnames.addFor', { name })}
            onClick={() => onAddHostname(domain)}
          />
        )}
        <IconButton
          icon={Trash2}
          size="small"
          label={t('pages.delete', { name })}
          onClick={() => void deletePage()}
        />
      </div>
    </ListRow>
  );
}

function useDeletePage({ domain, name }: PageRowProps['page']): () => Promise<void> {
  const { pages } = useRpc();
  const queryClient = useQueryClient();
  const deletion = useMutation({
    ...pages.delete.mutationOptions(),
    onSettled: () => queryClient.invalidateQueries(pages.list.queryFilter()),
  });
  return async () => {
    const isAgreed = await confirm({
      title: t('pages.delete.title', { name }),
      text: t('pages.delete.text'),
      action: t('pages.delete.action'),
      isDangerous: true,
    });
    if (isAgreed) deletion.mutate({ domain });
  };
}
