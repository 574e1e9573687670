import { AppWindow } from 'lucide-react';
import { useEffect } from 'react';
import type { OpenTarget } from '#shared/files/file-actions.ts';
import type { ConversationFile } from '#shared/files/file-records.ts';
import { failureText } from '../design/failure-text.ts';
import type { MenuEntry } from '../design/menu.tsx';
import { showErrorToast, toast } from '../design/toast.tsx';
import { useRpc } from '../identity/page-context.ts';
import { t } from '../locale/t.ts';
import { useOpenTargets } from './open-targets.ts';
import { useAppViewerEntries } from './use-app-viewers.ts';
import { fileFailures } from './use-file-actions.ts';

/**
 * Returns a menu entry for each application and program that opens the file. They load when the menu opens. `showTool`
 * shows a tool of an application where the file stands beside no conversation.
 */
export function useOpenWithEntries(
  { subChatId, path }: ConversationFile,
  isMenuOpen: boolean,
  showTool?: (viewerId: string) => void,
): MenuEntry[] {
  const { files } = useRpc();
  const appViewers = useAppViewerEntries({ subChatId, path }, isMenuOpen, showTool);
  const { loading, ready, targets, error, load } = useOpenTargets({ subChatId, path }, isMenuOpen);
  // Opening the menu retries a failed search at once.
  useEffect(() => {
    if (isMenuOpen) void load();
  }, [isMenuOpen, load]);

  const open = async (target: OpenTarget, name: string): Promise<void> => {
    try {
      const { success } = await files.openWith.mutate({ subChatId, path, target });
      if (!success) toast.error(t('fileActions.openFailed', { name }));
    } catch (failure) {
      showErrorToast(failure, fileFailures);
    }
  };

  if (targets.length === 0) {
    if (loading) return [...appViewers, { label: t('fileActions.searching'), isDisabled: true }];
    if (appViewers.length > 0) return appViewers;
    const label = error
      ? failureText(error, fileFailures)
      : t(ready ? 'fileActions.noPrograms' : 'fileActions.listFailed');
    return [{ label, isDisabled: true }];
  }
  const programs = targets.map(({ target, name, icon, isDefault }) => ({
    label: isDefault ? t('fileActions.default', { name }) : name,
    ...(icon ? { image: icon } : { icon: AppWindow }),
    onSelect: () => void open(target, name),
  }));
  return [...appViewers, ...programs];
}
