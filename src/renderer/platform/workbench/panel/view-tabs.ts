import { atom } from 'jotai';
import * as z from 'zod/mini';
import type { AppViewerCandidate } from '#shared/files/file-viewers.ts';
import { isRecord } from '#shared/json.ts';
import type { AppViewIntent, InstalledAppEntry } from '#shared/apps/views.ts';
import type { PanelTab } from './panel-types.ts';

/** The kind of the tabs that show views of applications. */
export const viewTabKind = 'app-view';

/** The tabs for the views of the installed applications. */
export const viewTabsAtom = atom<readonly PanelTab[]>([]);

const openingSchema = z.object({
  appId: z.string(),
  viewId: z.string(),
  input: z.optional(z.unknown()),
  key: z.optional(z.string()),
  viewInstanceId: z.optional(z.string()),
  /** The file that the view shows. */
  file: z.optional(
    z.object({
      subChatId: z.string(),
      path: z.string(),
      candidate: z.custom<AppViewerCandidate>(isRecord),
    }),
  ),
});

type ViewOpening = z.infer<typeof openingSchema>;

export function openingOf({ data }: PanelTab): ViewOpening | undefined {
  return z.safeParse(openingSchema, data).data;
}

/** Views that were opened with different keys have tabs of their own. */
export function toViewTab(
  appId: string,
  { viewId, input, key }: AppViewIntent,
  title: string,
  { viewInstanceId, file }: Pick<ViewOpening, 'viewInstanceId' | 'file'> = {},
): PanelTab {
  return {
    kind: viewTabKind,
    id: [appId, viewId, ...(key === undefined ? [] : [key])].join('/'),
    title,
    data: {
      appId,
      viewId,
      ...(input !== undefined && { input }),
      ...(key !== undefined && { key }),
      ...(viewInstanceId !== undefined && { viewInstanceId }),
      ...(file && { file }),
    },
  };
}

export function listViewTabs(apps: readonly InstalledAppEntry[]): PanelTab[] {
  return apps
    .filter(({ enabled, available, hostIntegration }) => enabled && available && !hostIntegration)
    .flatMap(({ appId, views }) =>
      views.map(({ viewId, title }) => toViewTab(appId, { viewId }, title)),
    );
}

/** Names the place of a view, for this window and for the main process. */
export function placeOf({ id }: Pick<PanelTab, 'id'>, chatId: string): string {
  return `panel:${chatId}:${id}`;
}
