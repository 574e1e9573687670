import { useEffect, useMemo } from 'react';
import { toast } from '#renderer/platform/design/toast.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { useMigrationStatus } from '#renderer/platform/workbench/guards/use-migration-status.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import { SelectiveDialog } from './selective-dialog.tsx';
import type { SelectiveMigrationController } from './selective-migration-controller.ts';
import { useSelectiveMigration } from './use-selective-migration.ts';

/** Follows the migration wherever the user is, and reloads what the window shows when it has ended. */
export default function MigrationHost() {
  const migration = useSelectiveMigration();
  const { controller } = migration;
  useEffect(() => {
    const unfollow = controller.follow();
    return () => {
      controller.invalidatePendingEntry();
      unfollow();
    };
  }, [controller]);
  useMigrationStatus(useMemo(() => createStatusSource(controller), [controller]));
  return <SelectiveDialog {...migration} />;
}

function createStatusSource(controller: SelectiveMigrationController) {
  const readStatus = () => (controller.getState().step === 'running' ? 'running' : 'done');
  return {
    getStatus: async () => ({ status: readStatus() }) as const,
    onStatusChanged(listener: (change: { status: 'running' | 'done' }) => void) {
      let known = readStatus();
      return controller.onChanged(() => {
        const status = readStatus();
        if (status === known) return;
        known = status;
        listener({ status });
        const isComplete = controller.getState().status?.state === 'succeeded';
        const view = mainNavigation.getCurrent();
        // The page of the migration says so itself.
        const isShown = view.type === 'settings' && view.page === 'data-import';
        if (status === 'done' && isComplete && !isShown)
          toast.success(t('selectiveMigration.done'));
      });
    },
  };
}
