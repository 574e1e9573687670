import { Button } from '#renderer/platform/design/button.tsx';
import { Notice } from '#renderer/platform/design/notice.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import type { LabelKey } from '#shared/locale/page-texts.ts';
import type { SelectiveMigration } from './use-selective-migration.ts';

/** Says why the migration cannot go on, and leads to the task that it waits for. */
export function FailureNotice({ controller, state }: SelectiveMigration) {
  const { error, blockingTask } = state;
  const code = error ?? (state.step === 'closed' ? controller.failure : null);
  if (code === null) return null;
  const key = `selectiveMigration.failure.${code}`;
  const open = (chatId: string): void => {
    controller.cancel();
    mainNavigation.navigate({ type: 'chat', chatId });
  };
  const openTask = blockingTask && (
    <Button size="small" onClick={() => open(blockingTask.chatId)}>
      {t('selectiveMigration.openTask')}
    </Button>
  );
  return (
    <div role="alert">
      <Notice tone="warning" action={openTask}>
        {t(t.has(key) ? (key as LabelKey) : 'selectiveMigration.failure.unknown')}
      </Notice>
    </div>
  );
}
