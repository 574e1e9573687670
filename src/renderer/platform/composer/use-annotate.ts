import { showErrorToast } from '../design/toast.tsx';
import { commandRegistry, RENDERER_COMMANDS } from '../workbench/commands.ts';
import type { PreviewReference } from '../annotations/reference.ts';
import { useDraftReferences } from './use-draft-references.ts';

/** Returns a function that adds an annotation to the draft of a message, and goes there. */
export function useAnnotate(draftName: string): (added: PreviewReference) => void {
  const references = useDraftReferences();
  const annotate = async (added: PreviewReference): Promise<void> => {
    await references.setReferences(draftName, [...references.read(draftName), added]);
    await commandRegistry.execute(RENDERER_COMMANDS.COMPOSER_FOCUS);
  };
  return (added) => void annotate(added).catch(showErrorToast);
}
