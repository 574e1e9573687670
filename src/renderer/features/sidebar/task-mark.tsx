import { CircleAlert, Hand, LoaderCircle } from 'lucide-react';
import type { ReactNode } from 'react';
import { t } from '#renderer/platform/locale/t.ts';
import type { SidebarTask } from '#shared/sidebar/sidebar-records.ts';

/** Shows a task's state at the end of its row. An idle, read task shows nothing. */
export function TaskMark({ task: { state, isUnread } }: { task: SidebarTask }) {
  if (state === 'working') {
    return (
      <Mark text={t('sidebar.working')}>
        <LoaderCircle size={14} className="animate-spin text-muted" aria-hidden />
      </Mark>
    );
  }
  if (state === 'waiting') {
    return (
      <Mark text={t('sidebar.waiting')}>
        <Hand size={14} className="text-accent" aria-hidden />
      </Mark>
    );
  }
  if (state === 'failed') {
    return (
      <Mark text={t('sidebar.failed')}>
        <CircleAlert size={14} className={isUnread ? 'text-danger' : 'text-faint'} aria-hidden />
      </Mark>
    );
  }
  if (!isUnread) return null;
  return (
    <Mark text={t('sidebar.unread')}>
      <span className="mx-[3px] block size-2 rounded-full bg-accent" aria-hidden />
    </Mark>
  );
}

function Mark({ text, children }: { text: string; children: ReactNode }) {
  return (
    <span title={text} className="shrink-0">
      {children}
      <span className="sr-only">{text}</span>
    </span>
  );
}
