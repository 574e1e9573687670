import { useCallback, useEffect, useRef, useState } from 'react';
import * as z from 'zod';
import { type AnnotationTarget, annotationTargetSchema } from '../annotations/reference.ts';
import { useKeptText } from '../storage/use-kept-text.ts';
import type { ViewedFile } from '../workbench/viewer-types.ts';

const commentedSchema = z.object({ target: annotationTargetSchema, comment: z.string() });

/** Returns the marked place of a file and the comment on it. The place stays marked while there is a comment. */
export function useMark({ subChatId, path }: ViewedFile) {
  const name = `comment:${subChatId}:${path}`;
  const [commented, keep] = useKeptText({ name, schema: commentedSchema, subChatId });
  const [selected, setSelected] = useState<AnnotationTarget>();
  const latest = useRef(commented);
  useEffect(() => void (latest.current = commented), [commented]);

  // A viewer loses its selection when the file changes. That must not take away a comment that is being written.
  const followSelection = useCallback(
    (target: AnnotationTarget | undefined): void => {
      const { comment } = latest.current ?? {};
      setSelected(target);
      if (target && comment !== undefined) keep({ target, comment });
    },
    [keep],
  );
  const target = commented?.target ?? selected;
  return {
    target,
    comment: commented?.comment ?? '',
    followSelection,
    write: (comment: string): void => {
      if (target) keep(comment ? { target, comment } : undefined);
      setSelected(target);
    },
    remove: (): void => {
      keep(undefined);
      setSelected(undefined);
    },
  };
}
