import { getCurrentSessionNamespace } from '../chats/core/session-namespace.ts';
import { listVisibleLocalProjectRecords } from './project-records.ts';

/** Returns the project that was used most recently in the current app mode. */
export function getRecentLocalProjectIdForCurrentMode(): string | undefined {
  const projects = listVisibleLocalProjectRecords(getCurrentSessionNamespace());
  return projects.toSorted((a, b) => +b.activityAt - +a.activityAt)[0]?.id;
}
