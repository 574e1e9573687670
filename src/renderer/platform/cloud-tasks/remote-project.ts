import type { OtherComputer } from '#shared/device-sync/directory.ts';
import type { SidebarProject } from '#shared/sidebar/sidebar-records.ts';
import { t } from '../locale/t.ts';

/** A project on another computer, in the form of the others in lists. */
export interface RemoteProject extends SidebarProject {
  computer: OtherComputer;
  isPinned: boolean;
}

export function isRemoteProject(project: SidebarProject): project is RemoteProject {
  return 'computer' in project;
}

/** Says on which computer an entry is, and whether that is off. */
export function placeOfComputer({ name, isOnline }: OtherComputer): string {
  return t(isOnline ? 'taskEnvironment.server' : 'taskEnvironment.computerOff', { name });
}
