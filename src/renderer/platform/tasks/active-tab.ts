import { useEffect } from 'react';
import { keyOfTab, type PanelLayout } from '../workbench/panel/panel-state.ts';
import type { PanelTab } from '../workbench/panel/panel-types.ts';

let closeShownTab: (() => void) | undefined;

/** Closes the tab that the panel shows. Returns false if the panel is closed. */
export function closeActiveTab(): boolean {
  if (!closeShownTab) return false;
  closeShownTab();
  return true;
}

/** Offers the panel's active tab to `closeActiveTab` while the panel is open. */
export function useTabToClose(
  { isOpen, tabs, activeKey }: PanelLayout,
  close: (tab: PanelTab) => void,
): void {
  const active = isOpen ? tabs.find((tab) => keyOfTab(tab) === activeKey) : undefined;
  useEffect(() => {
    if (!active) return undefined;
    const closeActive = (): void => close(active);
    closeShownTab = closeActive;
    return () => {
      if (closeShownTab === closeActive) closeShownTab = undefined;
    };
  }, [active, close]);
}
