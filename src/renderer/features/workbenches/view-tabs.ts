import { atom } from 'jotai';
import type { PanelTab } from '#renderer/platform/workbench/panel/panel-types.ts';
import type { WorkbenchView } from '#shared/workbenches/records.ts';

/** The kind of the tabs that show the pages of a workbench. */
export const workbenchTabKind = 'workbench-view';

/** The pages of the workbench that the open task works with. */
export const workbenchTabsAtom = atom<readonly PanelTab[]>([]);

export function toWorkbenchTab({ viewId, title }: WorkbenchView): PanelTab {
  return { kind: workbenchTabKind, id: viewId, title };
}
