import { useQuery } from '@tanstack/react-query';
import { BookMarked } from 'lucide-react';
import { useFeatureFlag } from '#renderer/platform/configuration/feature-flags.ts';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import type {
  ComposerItem,
  ComposerMenuContext,
} from '#renderer/platform/workbench/composer-sections.ts';
import { toKnowledgeBaseToken, toPlainTitle } from '#shared/knowledge-bases/titles.ts';

/** Returns the knowledge bases that a message can mention. The agent then searches them in any case. */
export function useKnowledgeBaseItems({ isOpen }: ComposerMenuContext): ComposerItem[] {
  const { knowledgeBase } = useRpc();
  const isEnabled = useFeatureFlag('knowledgeBaseEnabled');
  const { data = [] } = useQuery({
    ...knowledgeBase.list.queryOptions(),
    enabled: isOpen && isEnabled,
    refetchOnMount: 'always',
  });
  if (!isEnabled) return [];
  return data.map((notebook) => {
    const name = toPlainTitle(notebook.title) || notebook.id;
    const mention = { label: `@${name}`, token: toKnowledgeBaseToken(notebook) };
    return { icon: BookMarked, name, mention };
  });
}
