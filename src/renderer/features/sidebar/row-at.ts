import type { SidebarRow } from './sidebar-rows.ts';

/** Returns the row that contains an event's target. */
export function rowAt(
  rows: readonly SidebarRow[],
  target: EventTarget,
): { row: SidebarRow; element: HTMLElement } | undefined {
  const element = (target as Element).closest<HTMLElement>('[data-key]');
  const row = rows.find(({ key }) => key === element?.dataset.key);
  return element && row ? { row, element } : undefined;
}
