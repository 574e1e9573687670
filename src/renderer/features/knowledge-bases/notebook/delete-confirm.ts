import type { t } from '#renderer/platform/locale/t.ts';
import type { NotebookCard, NotebookSource } from '#shared/knowledge-bases/records.ts';
import { displayNameOf } from './source-tree.ts';

export type DeleteTarget =
  | { kind: 'sources' | 'cards'; ids: readonly string[] }
  | { kind: 'card'; card: NotebookCard }
  | { source: NotebookSource };

/** Returns the text that says what will be deleted. */
export function describeDeleteConfirm(
  target: DeleteTarget | undefined,
  translate: typeof t,
): string {
  if (!target) return '';
  if ('source' in target) {
    const name = displayNameOf(target.source);
    return target.source.isDir
      ? translate('knowledgeBase.sourceDeleteConfirmFolderDescription', { name })
      : translate('knowledgeBase.sourceDeleteConfirmFileDescription', { name });
  }
  if (target.kind === 'card') {
    const name = target.card.title || translate('knowledgeBase.emptyContents');
    return translate('knowledgeBase.cardDeleteConfirmDescription', { name });
  }
  const count = target.ids.length;
  return target.kind === 'sources'
    ? translate('knowledgeBase.sourceBatchDeleteConfirmDescription', { count })
    : translate('knowledgeBase.cardBatchDeleteConfirmDescription', { count });
}
