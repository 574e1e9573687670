import { useMutation, useQueryClient } from '@tanstack/react-query';
import { useAtomValue } from 'jotai';
import { MessageSquarePlus, Pencil, Sparkles, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { insertSuggestion, newTaskDraft, useDraft } from '#renderer/platform/composer/draft.ts';
import { confirm } from '#renderer/platform/design/confirm.tsx';
import type { MenuEntry } from '#renderer/platform/design/menu.tsx';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { languageAtom } from '#renderer/platform/locale/language.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import { referenceKitDisplayName } from '#shared/reference-kits/names.ts';
import type {
  ReferenceKitDetailView,
  ReferenceKitRecordView,
} from '#shared/reference-kits/records.ts';
import { toKitMention } from './kit-mention.ts';
import { kitFailureTexts, readResult } from './kit-results.ts';
import { RenameDialog } from './rename-dialog.tsx';

export type NamedKit = Pick<
  ReferenceKitRecordView,
  'description' | 'id' | 'name' | 'nameCn' | 'nameDisplay' | 'nameEn' | 'source'
> &
  Partial<Pick<ReferenceKitDetailView, 'recommendedPrompt'>>;

/** Returns a function that begins a new task with a request. */
export function useBeginTask() {
  const [, setDraft] = useDraft(newTaskDraft);
  return (suggestion: Parameters<typeof insertSuggestion>[1]): void => {
    setDraft((draft) => insertSuggestion(draft, suggestion));
    mainNavigation.navigate({ type: 'new-chat' });
  };
}

/** Returns the menu of a kit, and the dialog that it may open. */
export function useKitActions() {
  const { referenceKits } = useRpc();
  const queryClient = useQueryClient();
  const language = useAtomValue(languageAtom);
  const beginTask = useBeginTask();
  const [renamed, setRenamed] = useState<NamedKit>();
  const removal = useMutation({
    async mutationFn(name: string) {
      const result = await referenceKits.remove.mutate({ name });
      readResult(result);
      // The list must not show the kit again until it has been read anew.
      queryClient.setQueryData(referenceKits.list.queryKey(), result);
    },
    meta: { showsFailure: true },
    onError: (error) => showErrorToast(error, kitFailureTexts),
  });

  const remove = async (kit: NamedKit, onRemoved?: () => void): Promise<void> => {
    const isAgreed = await confirm({
      title: t('referenceKits.delete.title', { name: referenceKitDisplayName(kit, language) }),
      text: t('referenceKits.delete.text'),
      action: t('referenceKits.delete'),
      isDangerous: true,
    });
    if (isAgreed) removal.mutate(kit.id, { onSuccess: onRemoved });
  };
  const use = (kit: NamedKit): void => {
    const mention = toKitMention(kit, language);
    const text = `${mention.label} ${kit.recommendedPrompt ?? ''}`;
    beginTask({ text, mentions: [mention] });
  };

  const listActions = (kit: NamedKit, onRemoved?: () => void): MenuEntry[] => {
    const mention = toKitMention(kit, language);
    const text = t('referenceKits.change.prompt', { kit: mention.label });
    const ofPersonalKits: MenuEntry[] = [
      {
        icon: Sparkles,
        label: t('referenceKits.change'),
        onSelect: () => beginTask({ text, mentions: [mention] }),
      },
      { icon: Pencil, label: t('referenceKits.rename'), onSelect: () => setRenamed(kit) },
    ];
    return [
      { icon: MessageSquarePlus, label: t('referenceKits.use'), onSelect: () => use(kit) },
      ...(kit.source === 'personal' ? ofPersonalKits : []),
      'separator',
      {
        icon: Trash2,
        label: t('referenceKits.delete'),
        isDangerous: true,
        onSelect: () => void remove(kit, onRemoved),
      },
    ];
  };
  const dialog = renamed && <RenameDialog kit={renamed} onClose={() => setRenamed(undefined)} />;
  return { listActions, use, dialog };
}
