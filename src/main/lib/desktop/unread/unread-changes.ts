import { Emitter } from '#shared/async/emitter.ts';

/**
 * `stream`: the session has new events. `aliases`: a message was bound to its turn. `finished`: a turn has ended.
 * `read`: the user has read an answer.
 */
export type UnreadChangeKind = 'stream' | 'aliases' | 'finished' | 'read';

export interface DesktopUnreadChange {
  readonly chatId: string;
  readonly kind: UnreadChangeKind;
}

const changes = new Emitter<DesktopUnreadChange>();

export const onDesktopUnreadChanged = changes.on;

/** Creates the announcement of a change, to be sent once its transaction has ended. */
export function captureDesktopUnreadChange(
  chatId: string,
  kind: UnreadChangeKind,
): DesktopUnreadChange {
  return Object.freeze({ chatId, kind });
}

export function notifyDesktopUnreadChanged(change: DesktopUnreadChange): void {
  changes.emit(change);
}
