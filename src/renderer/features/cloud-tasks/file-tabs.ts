import * as z from 'zod/mini';
import type { PreviewReference } from '#renderer/platform/annotations/reference.ts';
import type { PanelTab } from '#renderer/platform/workbench/panel/panel-types.ts';
import { fileNameOf } from '#shared/files/file-name.ts';

/** The kind of the tabs that show results of tasks in the background. */
export const backgroundFileTabKind = 'background-file';

/** The kind of the tabs that show files of tasks on the user's other computers. */
export const computerFileTabKind = 'computer-file';

const fileSchema = z.object({
  path: z.string(),
  name: z.string(),
  kind: z.enum(['artifact', 'workspace']),
});

/** A file as `captureSideArtifact` names it. The name stays valid after a restart. */
export type BackgroundFile = z.infer<typeof fileSchema>;

export function toBackgroundFileTab(file: BackgroundFile, focused?: PreviewReference): PanelTab {
  const data = { file, ...(focused && { focused: { ...focused } }) };
  return { kind: backgroundFileTabKind, id: file.path, title: file.name, data };
}

export function readBackgroundFile({ data }: PanelTab): BackgroundFile | undefined {
  return z.safeParse(fileSchema, data?.file).data;
}

/** `path` names the file as the task does. */
export function toComputerFileTab(path: string): PanelTab {
  return { kind: computerFileTabKind, id: path, title: fileNameOf(path) };
}
