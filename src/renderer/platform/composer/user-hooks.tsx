import { useQuery } from '@tanstack/react-query';
import { Notice } from '../design/notice.tsx';
import { useRpc } from '../identity/page-context.ts';
import { t } from '../locale/t.ts';

/** Returns the state of the user's hook file. It is read again when the user returns from their editor. */
export function useUserHooks() {
  const { permissions } = useRpc();
  return useQuery({
    ...permissions.getUserHooks.queryOptions(),
    refetchOnWindowFocus: 'always',
    refetchOnMount: 'always',
  }).data;
}

/** Warns that the user's hook file cannot be read. */
export function UserHooksNotice() {
  const hooks = useUserHooks();
  if (!hooks?.readFailed) return null;
  const key =
    hooks.count > 0 ? 'settings.permissions.hooks.outdated' : 'settings.permissions.hooks.broken';
  return <Notice tone="warning">{t(key, { file: hooks.file })}</Notice>;
}
