import { useMutation, useQuery } from '@tanstack/react-query';
import { FolderOpen } from 'lucide-react';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { List, ListRow } from '#renderer/platform/design/list.tsx';
import { usePageServices } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';

/** Lists the folders that help to explain a failure. */
export function LogFolders() {
  const { taskManager } = usePageServices().openRpc;
  const { data: folders = [] } = useQuery(taskManager.listLogFolders.queryOptions());
  const open = useMutation(taskManager.openLogFolder.mutationOptions());
  return (
    <List label={t('taskManager.logs')} isLabelHidden>
      {folders.map(({ label, path }) => {
        const name = t(`taskManager.log.${label}`);
        return (
          <ListRow key={label} title={name} text={<span className="selectable">{path}</span>}>
            <IconButton
              icon={FolderOpen}
              label={t('taskManager.openFolderOf', { name })}
              onClick={() => open.mutate({ label })}
            />
          </ListRow>
        );
      })}
    </List>
  );
}
