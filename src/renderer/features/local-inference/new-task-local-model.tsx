import { newTaskDraft, useDraft } from '#renderer/platform/composer/draft.ts';
import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import { useCurrentModel } from '#renderer/platform/models/use-current-model.ts';
import { LOCAL_MODEL_KEY } from '#shared/local-inference/session.ts';

const NewTaskStatus = lazyWithTexts(() => import('./new-task-status.tsx'));

/** Starts the model of this device while the user writes the first message for it. */
export function NewTaskLocalModel() {
  const [{ modelLevel }] = useDraft(newTaskDraft);
  const { current } = useCurrentModel(modelLevel);
  return current?.key === LOCAL_MODEL_KEY && <NewTaskStatus />;
}
