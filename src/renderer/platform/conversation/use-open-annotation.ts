import { useAtomValue } from 'jotai';
import { useEffect, useRef } from 'react';
import { annotationOpenerAtom } from '../composer/view-references.ts';
import { toast } from '../design/toast.tsx';
import { t } from '../locale/t.ts';
import { mainNavigation } from '../workbench/main-navigation.ts';
import { useTaskPanel } from '../workbench/panel/panel-state.ts';
import { AnnotationSourceResolver, type SourceItem } from './annotation-source.ts';
import { readAnswerSource } from '../annotations/answer-source.ts';
import { quoteOf } from '../annotations/describe-target.ts';
import type { PreviewReference } from '../annotations/reference.ts';
import { useConversationContext } from './conversation/use-conversation.ts';

type LocalItem = Required<SourceItem>;

/** Returns a function that shows an annotation's place in the conversation or in the task's panel. */
export function useOpenAnnotation(chatId: string): (reference: PreviewReference) => void {
  const { source } = useConversationContext();
  const panel = useTaskPanel(chatId);
  const resolver = useRef<AnnotationSourceResolver<LocalItem>>(undefined);
  useEffect(() => {
    let isMounted = true;
    resolver.current = new AnnotationSourceResolver<LocalItem>({
      isMounted: () => isMounted,
      getOpenItem: () => undefined,
      // The tab itself explains a file that is missing or cannot be shown.
      findLocalReference: async (path) => ({ id: path, path, canPreview: true }),
      open: ({ path }, focused) =>
        panel.open({
          kind: 'file',
          id: path,
          title: focused.source.name,
          data: { focused: { ...focused } },
        }),
      onFailure: () => toast.error(t('artifactSpace.operationFailed')),
    });
    return () => void (isMounted = false);
  }, [panel]);
  const findOpener = useAtomValue(annotationOpenerAtom);
  return (reference) => {
    const openInView = findOpener(reference);
    if (openInView) {
      openInView();
      return;
    }
    const answer = readAnswerSource(reference.source);
    if (!answer) {
      void (source.openFile
        ? source.openFile(reference.source.id, reference)
        : resolver.current?.resolveAnnotationSource(reference));
      return;
    }
    const match = quoteOf(reference.target)?.split('\n')[0]?.slice(0, 80);
    const { messageId } = answer;
    const view = source.isLocal
      ? { type: 'chat' as const, chatId, ...answer, match }
      : { type: 'background-task' as const, taskId: chatId, messageId, match };
    mainNavigation.navigate(view, { replace: true });
  };
}
