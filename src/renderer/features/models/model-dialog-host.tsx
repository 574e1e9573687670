import { atom, useAtom } from 'jotai';
import { Suspense, useEffect } from 'react';
import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import type { ModelDialogRequest } from './model-dialog.tsx';

const ModelDialog = lazyWithTexts(() => import('./model-dialog.tsx'));

/** Set while the dialog is open. */
export const modelDialogAtom = atom<ModelDialogRequest | undefined>(undefined);

export function ModelDialogHost() {
  const [request, setRequest] = useAtom(modelDialogAtom);
  // The host unmounts at sign-out; the next user must not see this model.
  useEffect(() => () => setRequest(undefined), [setRequest]);
  return (
    <Suspense>
      {request && <ModelDialog {...request} onClose={() => setRequest(undefined)} />}
    </Suspense>
  );
}
