import { ListChecks } from 'lucide-react';
import { newTaskDraft, useDraft } from '#renderer/platform/composer/draft.ts';
import { QuietMenu } from '#renderer/platform/composer/quiet-menu.tsx';
import { t } from '#renderer/platform/locale/t.ts';

/** Says for which of the campaign's tasks the new task counts, and lets the user take that back. */
export default function MarketingTaskMenu() {
  const [{ marketingTask }, setDraft] = useDraft(newTaskDraft);
  if (!marketingTask) return null;
  const { name, rewardPoints } = marketingTask;
  return (
    <QuietMenu
      label={t('taskCenter.menu')}
      value={name}
      icon={ListChecks}
      entries={[
        {
          label: name,
          description: rewardPoints ? t('taskCenter.points', { count: rewardPoints }) : undefined,
          isChecked: true,
          onSelect: () => {},
        },
        {
          label: t('taskCenter.leave'),
          onSelect: () => setDraft((now) => ({ ...now, marketingTask: undefined })),
        },
      ]}
    />
  );
}
