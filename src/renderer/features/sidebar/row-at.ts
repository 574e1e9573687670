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

type PointerPlace = Pick<MouseEvent, 'target' | 'clientX' | 'clientY'>;

/**
 * Returns what the user has clicked. If the list moves below a resting pointer between press and release, as it does
 * while it loads, the browser reports only the element that contains both rows.
 */
export function findClicked(click: PointerPlace, press: PointerPlace | undefined): EventTarget {
  const { target, clientX, clientY } = click;
  const isResting = press?.clientX === clientX && press.clientY === clientY;
  const isAround = (target as Element).contains(press?.target as Element | null);
  return press?.target && isResting && isAround ? press.target : target!;
}
