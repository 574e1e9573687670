import { useState } from 'react';

export type SubmissionTarget = 'enterprise' | 'public';

export interface SubmissionDialogModel<Content> {
  open: boolean;
  disabled: boolean;
  onOpenChange: (open: boolean) => void;
  onSubmit: () => void;
  /** Must stay the same object while it does not change. */
  content: Content;
}

type Shown<Content> = SubmissionDialogModel<Content> & { target: SubmissionTarget };

/**
 * Returns the dialog to render. One that is closing keeps its content until its animation has ended, and cannot be
 * submitted any more.
 */
export function useRetainedSubmissionDialog<Content>(
  models: Record<SubmissionTarget, SubmissionDialogModel<Content>>,
): Shown<Content> | undefined {
  const [retained, setRetained] = useState<{ target: SubmissionTarget; content: Content }>();
  const target = models.enterprise.open ? 'enterprise' : 'public';
  const active = models[target];
  if (active.open) {
    const { content } = active;
    if (retained?.target !== target || retained.content !== content) {
      setRetained({ target, content });
    }
    return { ...active, target };
  }
  if (!retained) return undefined;
  const { onOpenChange, onSubmit } = models[retained.target];
  return { ...retained, open: false, disabled: true, onOpenChange, onSubmit };
}
