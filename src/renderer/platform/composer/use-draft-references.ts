import { useStore } from 'jotai';
import { useMemo } from 'react';
import { CodedError } from '#shared/errors.ts';
import { draftAtom } from './draft.ts';
import { usePageSession } from '../identity/page-context.ts';
import { createAnnotationStore } from '../annotations/annotation-store.ts';
import { PreviewReferenceStore } from '../annotations/preview-reference-store.ts';

/** Returns a store that keeps annotations in the composer's drafts. Its keys are the names of drafts. */
export function useDraftReferences(): PreviewReferenceStore {
  const session = usePageSession();
  const atoms = useStore();
  return useMemo(() => {
    const atomOf = (name: string) => draftAtom(session.scope.identityKey, name);
    const store = createAnnotationStore({
      read: (name) => atoms.get(atomOf(name)).annotations ?? [],
      save: (name, annotations) =>
        atoms.set(atomOf(name), (draft) => ({ ...draft, annotations, userMessageId: undefined })),
    });
    const writeGuard = (): void => {
      if (!session.isCurrent()) throw new CodedError('IDENTITY_REQUIRED');
    };
    return new PreviewReferenceStore({ locate: (location) => ({ store, location, writeGuard }) });
  }, [session, atoms]);
}
