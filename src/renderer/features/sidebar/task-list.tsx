import { t } from '#renderer/platform/locale/t.ts';

export function TaskList() {
  return <p className="px-2 text-muted">{t('workbench.noTasks')}</p>;
}
