import { Status } from '#renderer/platform/design/status.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { useSidebarContent } from '#renderer/platform/tasks/use-sidebar.ts';

/** Shows the state of a run. A run in progress takes it from its chat, which knows when it waits for the user. */
export function RunStatus({ status, chatId }: { status: string; chatId: string | null }) {
  const chat = useSidebarContent()?.tasks.get(chatId ?? '');
  if (status === 'ok') return <Status tone="ok">{t('cron.status.ok')}</Status>;
  if (status === 'error') return <Status tone="error">{t('cron.status.error')}</Status>;
  if (status === 'missed') return <Status tone="warning">{t('cron.status.missed')}</Status>;
  // Runs in the background have no chat and say it themselves.
  if (status === 'action_required' || (status === 'running' && chat?.state === 'waiting'))
    return <Status tone="warning">{t('cron.status.waiting')}</Status>;
  if (status !== 'running') return <Status tone="off">{status}</Status>;
  return <Status tone="busy">{t('cron.status.running')}</Status>;
}
