import { t } from '#renderer/platform/locale/t.ts';
import type { NotebookSource } from '#shared/knowledge-bases/records.ts';
import { useKnowledgeBase } from '../knowledge-base-context.tsx';

/** Returns a function that says why a source could not be read. Some services explain it in their own words. */
export function useSourceFailure(): (source: NotebookSource) => string {
  const { t: translate } = useKnowledgeBase();
  return ({ errorMessage }) =>
    errorMessage
      ? translate(`knowledgeBase.status.${errorMessage}`, errorMessage)
      : t('knowledgeBase.status.failed');
}
