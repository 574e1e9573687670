import { useMemo } from 'react';
import {
  previewReferenceSchema,
  type PreviewReference,
} from '#renderer/platform/annotations/reference.ts';
import { useDraftReferences } from '#renderer/platform/composer/use-draft-references.ts';
import { draftInTask } from '#renderer/platform/composer/draft.ts';
import { FileLinksContext } from '#renderer/platform/design/markdown/file-links.tsx';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { FileView } from '#renderer/platform/viewers/file-view.tsx';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import { useTaskPanel } from '#renderer/platform/workbench/panel/panel-state.ts';
import type { PanelTabProps } from '#renderer/platform/workbench/panel/panel-types.ts';
import { fileNameOf, resolveFrom } from '#shared/files/file-name.ts';

/** Shows a file in the panel. What the user marks in it goes into the conversation's next message. */
export default function FileTab({ chat, subChatId, tab }: PanelTabProps) {
  const { id: path, title: name = fileNameOf(path), data } = tab;
  const panel = useTaskPanel(chat.id);
  const references = useDraftReferences();
  const focused = useMemo(() => previewReferenceSchema.safeParse(data?.focused).data, [data]);
  const links = useMemo(() => {
    const resolve = (link: string): string => resolveFrom(`${path}/..`, link);
    return {
      shortPath: () => undefined,
      show: (link: string) => panel.openFile(resolve(link)),
      pictureOf: (link: string) => ({ subChatId, path: resolve(link) }),
    };
  }, [path, panel, subChatId]);

  const annotate = async (reference: PreviewReference): Promise<void> => {
    const draftName = draftInTask(chat.id, subChatId);
    await references.setReferences(draftName, [...references.read(draftName), reference]);
    panel.setMaximized(false);
    await commandRegistry.execute(RENDERER_COMMANDS.COMPOSER_FOCUS);
  };

  return (
    <FileLinksContext value={links}>
      <FileView
        file={{ subChatId, path, name }}
        focused={focused}
        onAnnotate={(reference) => void annotate(reference).catch(showErrorToast)}
      />
    </FileLinksContext>
  );
}
