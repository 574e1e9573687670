import * as z from 'zod';
import type { ConversationFile } from '#shared/files/file-records.ts';
import { showErrorToast, toast } from '../design/toast.tsx';
import { useRpc } from '../identity/page-context.ts';
import { t } from '../locale/t.ts';
import { useTaskPanel } from '../workbench/panel/panel-state.ts';

/** The data of the "files" tab that asks it to show a file. */
export const treePlaceSchema = z.object({
  /** Differs with each request, so that folders that the user has closed since open again. */
  requestId: z.string(),
  rootPath: z.string(),
  isWorktreeRoot: z.boolean(),
  relativeSegments: z.array(z.string()),
});

export type TreePlace = z.infer<typeof treePlaceSchema>;

/** Returns an action that opens the task's file tree at the file. */
export function useShowInTree(chatId: string, { subChatId, path }: ConversationFile): () => void {
  const { files } = useRpc();
  const panel = useTaskPanel(chatId);
  const show = async (): Promise<void> => {
    const result = await files.navigate.query({ subChatId, filePath: path });
    if (!result.success) return toast.error(t('fileActions.notInTree'));
    const data = treePlaceSchema.parse({ ...result, requestId: crypto.randomUUID() });
    panel.open({ kind: 'files', id: '', data });
  };
  return () => void show().catch(showErrorToast);
}
