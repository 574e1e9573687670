import { Emitter } from '#shared/async/emitter.ts';

/** What has changed beside tasks, which `onConversationChanged` tells of. */
export type SidebarPart = 'layout' | 'projects';

const changes = new Emitter<SidebarPart>();

/** Heard within the transaction of the change: read when the running work is done. */
export const onSidebarChanged = changes.on;
export const notifySidebarChanged = (part: SidebarPart): void => changes.emit(part);
