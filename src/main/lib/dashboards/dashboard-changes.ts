import { Emitter } from '#shared/async/emitter.ts';
import type { DashboardChange } from '#shared/dashboards/records.ts';

const changes = new Emitter<DashboardChange>();
/** What a task will show when its window next looks at it, by the task's id. */
const waiting = new Map<string, DashboardChange>();

export const onDashboardChanged = changes.on;

export function announceDashboard(change: DashboardChange): void {
  if (change.showIn !== undefined) waiting.set(change.showIn, change);
  changes.emit(change);
}

/** Returns the dashboard that is to open beside a task, once. */
export function takeShownDashboard(chatId: string): DashboardChange | undefined {
  const change = waiting.get(chatId);
  waiting.delete(chatId);
  return change;
}
