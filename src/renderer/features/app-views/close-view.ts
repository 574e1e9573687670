import { viewFrames } from '#renderer/platform/app-views/view-frames.ts';
import type { PanelTab } from '#renderer/platform/workbench/panel/panel-types.ts';
import { placeOf } from '#renderer/platform/workbench/panel/view-tabs.ts';

/** Ends the view of a tab. Returns false if the user wants to keep it because of unsaved work. */
export async function closeView(tab: PanelTab, chatId: string): Promise<boolean> {
  const place = placeOf(tab, chatId);
  const view = viewFrames.get(place);
  if (view && !(await view.prepareClose())) return false;
  viewFrames.close(place);
  return true;
}
