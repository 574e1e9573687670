import { useMutation } from '@tanstack/react-query';
import { Download, Ellipsis, Trash2 } from 'lucide-react';
import { confirm } from '#renderer/platform/design/confirm.tsx';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { Menu } from '#renderer/platform/design/menu.tsx';
import { showErrorToast, toast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useRefreshEntries } from '../memory-changes.ts';
import { memoryFailures } from '../memory-failures.ts';

/** Exports the whole memory or deletes it. */
export function MemoryMenu() {
  const { awareness } = useRpc();
  const exportAll = useMutation({
    ...awareness.exportArchive.mutationOptions(),
    onSuccess: (saved) => saved && toast.success(t('memory.exported')),
  });
  const deleteAll = useMutation({
    ...awareness.deleteEverything.mutationOptions(),
    meta: { showsFailure: true },
    onSuccess: () => toast.success(t('memory.deletedAll')),
    onError: (error) => showErrorToast(error, memoryFailures),
    onSettled: useRefreshEntries(),
  });
  const askAndDelete = async (): Promise<void> => {
    const isAgreed = await confirm({
      title: t('memory.deleteAll.title'),
      text: t('memory.deleteAll.text'),
      action: t('memory.deleteAll.action'),
      isDangerous: true,
    });
    if (isAgreed) deleteAll.mutate();
  };
  return (
    <Menu
      align="end"
      entries={[
        { label: t('memory.export'), icon: Download, onSelect: () => exportAll.mutate() },
        {
          label: t('memory.deleteAll'),
          icon: Trash2,
          isDangerous: true,
          onSelect: () => void askAndDelete(),
        },
      ]}
    >
      <IconButton icon={Ellipsis} label={t('memory.more')} />
    </Menu>
  );
}
