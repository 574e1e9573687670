import { showErrorToast } from '../design/toast.tsx';
import { commandRegistry, RENDERER_COMMANDS } from '../workbench/commands.ts';
import { useTaskPanel } from '../workbench/panel/panel-state.ts';
import type { PreviewReference } from '../annotations/reference.ts';
import { useDraftReferences } from './use-draft-references.ts';

interface Options {
  chatId: string;
  draftName: string;
}

/** Returns a function that adds an annotation to the next message of a task, and goes there. */
export function useAnnotate({ chatId, draftName }: Options): (added: PreviewReference) => void {
  const panel = useTaskPanel(chatId);
  const references = useDraftReferences();
  const annotate = async (added: PreviewReference): Promise<void> => {
    await references.setReferences(draftName, [...references.read(draftName), added]);
    panel.setMaximized(false);
    await commandRegistry.execute(RENDERER_COMMANDS.COMPOSER_FOCUS);
  };
  return (added) => void annotate(added).catch(showErrorToast);
}
