import { useMutation, useQueryClient } from '@tanstack/react-query';
import { Trash2 } from 'lucide-react';
import { confirm } from '#renderer/platform/design/confirm.tsx';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { List, ListRow } from '#renderer/platform/design/list.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';

interface HostnameListProps {
  hostnames: { hostname: string; domain: string; cname_target?: string }[];
}

export function HostnameList({ hostnames }: HostnameListProps) {
  const { pages } = useRpc();
  const queryClient = useQueryClient();
  const removal = useMutation({
    ...pages.deleteHostname.mutationOptions(),
    onSettled: () => queryClient.invalidateQueries(pages.listHostnames.queryFilter()),
  });
  const remove = async (hostname: string): Promise<void> => {
    const isAgreed = await confirm({
      title: t('pages.hostnames.remove', { hostname }),
      text: t('pages.hostnames.remove.text'),
      action: t('pages.delete.action'),
      isDangerous: true,
    });
    if (isAgreed) removal.mutate({ hostname });
  };
  if (hostnames.length === 0) return null;
  return (
    <List label={t('pages.hostnames')}>
      {hostnames.map(({ hostname, domain, cname_target: target }) => (
        <ListRow
          key={hostname}
          title={hostname}
          text={target ? t('pages.hostnames.cname', { target }) : domain}
        >
          <IconButton
            icon={Trash2}
            size="small"
            label={t('pages.hostnames.remove', { hostname })}
            onClick={() => void remove(hostname)}
          />
        </ListRow>
      ))}
    </List>
  );
}
