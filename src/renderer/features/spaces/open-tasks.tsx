import { useQuery } from '@tanstack/react-query';
import { ListTodo } from 'lucide-react';
import { t } from '#renderer/platform/locale/t.ts';
import { collaborationSpaceHttpApi } from '#renderer/platform/spaces/connectors/space-http-api.ts';
import { useSpaceRequest } from '#renderer/platform/spaces/use-space-request.ts';
import { useSpaceScope } from '#renderer/platform/spaces/use-space-scope.ts';
import { useSpaceKey } from './use-spaces.ts';

/** Names the newest open tasks of the space's project, if it has any. */
export function OpenTasks({ spaceId }: { spaceId: string }) {
  const request = useSpaceRequest();
  const scope = useSpaceScope();
  const { data } = useQuery({
    queryKey: [...useSpaceKey(spaceId), 'tasks'],
    queryFn: ({ signal }) => collaborationSpaceHttpApi(request).todos(scope, spaceId, { signal }),
  });
  if (!data || data.items.length === 0) return null;
  return (
    <section
      aria-label={t('spaces.tasks')}
      className="mx-4 mb-2 flex flex-wrap items-center gap-x-4 gap-y-1 rounded-card bg-sunken px-3 py-2 text-small"
    >
      <ListTodo size={16} className="text-muted" aria-hidden />
      {data.items.map(({ id, title }) => (
        <span key={id} className="max-w-60 truncate">
          {title}
        </span>
      ))}
      {data.total > data.items.length && (
        <span className="text-muted">
          {t('spaces.tasks.more', { count: data.total - data.items.length })}
        </span>
      )}
    </section>
  );
}
