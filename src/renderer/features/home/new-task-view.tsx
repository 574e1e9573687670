import { MessageSquareText } from 'lucide-react';
import { EmptyState } from '#renderer/platform/design/states.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { MainHeader } from '#renderer/platform/workbench/main-header.tsx';

export function NewTaskView() {
  return (
    <>
      <MainHeader title="" />
      <EmptyState
        icon={MessageSquareText}
        title={t('workbench.newTask')}
        text={t('workbench.newTaskComing')}
      />
    </>
  );
}
