import { useMutation } from '@tanstack/react-query';
import { Plus, Presentation, Settings2 } from 'lucide-react';
import { newTaskDraft, useDraftAccess } from '#renderer/platform/composer/draft.ts';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import type {
  ComposerItem,
  ComposerMenuContext,
} from '#renderer/platform/workbench/composer-sections.ts';
import { failures, titleOf, useSlidesTemplates, withTemplate } from './use-slides-templates.ts';

/** Returns the slides templates that the user can add to the message. */
export function useTemplateItems({
  isOpen,
  conversation = newTaskDraft,
}: ComposerMenuContext): ComposerItem[] {
  const { change } = useDraftAccess(conversation);
  const { data, refetch } = useSlidesTemplates({ isEnabled: isOpen });
  const addNew = useMutation({
    ...useRpc().slidesTemplates.add.mutationOptions(),
    meta: { showsFailure: true },
    async onSuccess(name) {
      const added = (await refetch()).data?.find(({ id }) => id === name);
      if (added) change((draft) => withTemplate(draft, added));
    },
    onError: (error) => showErrorToast(error, failures),
  });
  // The sections above load at the same time. One that is already there would move away from under the pointer.
  if (!data) return [];
  const templates = data.map((template) => ({
    icon: Presentation,
    name: titleOf(template),
    run: () => change((draft) => withTemplate(draft, template)),
  }));
  const manage = {
    icon: Settings2,
    name: t('slidesTemplates.manage'),
    run: () => mainNavigation.navigate({ type: 'settings', page: 'slides-templates' }),
  };
  const add = { icon: Plus, name: t('slidesTemplates.addButton'), run: () => addNew.mutate() };
  return [...templates, add, manage];
}
