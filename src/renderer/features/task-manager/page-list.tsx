import { SquareTerminal } from 'lucide-react';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { List, ListRow } from '#renderer/platform/design/list.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import type { TaskPageRow } from '#shared/task-manager.ts';
import { useDevTools } from './use-dev-tools.ts';

export function PageList({ pages }: { pages: readonly TaskPageRow[] }) {
  const openDevTools = useDevTools();
  return (
    <List label={t('taskManager.pages')} isLabelHidden>
      {pages.flatMap(({ id, type, title, url, urlTooLong, canOpenDevTools, frames }) => [
        <ListRow
          key={id}
          title={title}
          text={[type, urlTooLong ? t('taskManager.addressTooLong') : url]
            .filter(Boolean)
            .join(' · ')}
        >
          {canOpenDevTools && (
            <IconButton
              icon={SquareTerminal}
              label={t('taskManager.devtoolsOf', { name: title })}
              onClick={() => openDevTools({ kind: 'page', pageId: id })}
            />
          )}
        </ListRow>,
        ...frames.map((frame) => (
          <ListRow key={frame.id} title={t('taskManager.frame')} text={frame.url}>
            <IconButton
              icon={SquareTerminal}
              label={t('taskManager.devtoolsOf', { name: frame.url })}
              onClick={() => openDevTools({ kind: 'page', pageId: id, frameId: frame.id })}
            />
          </ListRow>
        )),
      ])}
    </List>
  );
}
