import { Emitter } from '#shared/async/emitter.ts';

/** The parts of the sidebar other than tasks, whose changes `onConversationChanged` reports. */
export type SidebarPart = 'layout' | 'projects';

const changes = new Emitter<SidebarPart>();

/** Listeners are called inside the transaction of the change, so they must defer their reads. */
export const onSidebarChanged = changes.on;
export const notifySidebarChanged = (part: SidebarPart): void => changes.emit(part);
