import * as z from 'zod/mini';
import { fileNameOf } from '#shared/files/file-name.ts';
import type { ConversationFile } from '#shared/files/file-records.ts';
import type { PanelTab } from './panel-types.ts';

/** The kind of the tabs in which a tool of an application shows a file. */
export const fileToolTabKind = 'app-file';

const openingSchema = z.object({
  viewerId: z.string(),
  subChatId: z.string(),
  path: z.string(),
  /** Changes when the user opens the file again, whose tab then shows its present content. */
  key: z.string(),
});

export function fileToolOpeningOf({ data }: PanelTab): z.infer<typeof openingSchema> | undefined {
  return z.safeParse(openingSchema, data).data;
}

export function toFileToolTab(viewerId: string, { subChatId, path }: ConversationFile): PanelTab {
  return {
    kind: fileToolTabKind,
    id: `${viewerId}/${path}`,
    title: fileNameOf(path),
    data: { viewerId, subChatId, path, key: crypto.randomUUID() },
  };
}
