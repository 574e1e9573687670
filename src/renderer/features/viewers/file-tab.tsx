import { useMemo } from 'react';
import { previewReferenceSchema } from '#renderer/platform/annotations/reference.ts';
import { draftInTask } from '#renderer/platform/composer/draft.ts';
import { useAnnotate } from '#renderer/platform/composer/use-annotate.ts';
import { FileLinksContext } from '#renderer/platform/design/markdown/file-links.tsx';
import { FileView } from '#renderer/platform/viewers/file-view.tsx';
import { useTaskPanel } from '#renderer/platform/workbench/panel/panel-state.ts';
import type { PanelTabProps } from '#renderer/platform/workbench/panel/panel-types.ts';
import { fileNameOf } from '#shared/files/file-name.ts';
import { useFileLinks } from './use-file-links.ts';

/** Shows a file in the panel. What the user marks in it goes into the conversation's next message. */
export default function FileTab({ chat, subChatId, tab }: PanelTabProps) {
  const { id: path, title: name = fileNameOf(path), data } = tab;
  const panel = useTaskPanel(chat.id);
  const annotate = useAnnotate(draftInTask(chat.id, subChatId));
  const focused = useMemo(() => previewReferenceSchema.safeParse(data?.focused).data, [data]);
  const links = useFileLinks({ subChatId, path }, panel.openFile);

  return (
    <FileLinksContext value={links}>
      <FileView file={{ subChatId, path, name }} focused={focused} onAnnotate={annotate} />
    </FileLinksContext>
  );
}
