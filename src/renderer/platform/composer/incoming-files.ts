import { useEffect, useEffectEvent } from 'react';
import { Emitter } from '#shared/async/emitter.ts';

const incoming = new Emitter<readonly File[]>();

/** Attaches files to the message that the user is writing. Returns false if no message box is shown. */
export function attachToOpenComposer(files: readonly File[]): boolean {
  const { hasListeners } = incoming;
  incoming.emit(files);
  return hasListeners;
}

/** Receives the files that other features attach while a message box is shown that takes any. */
export function useIncomingFiles(
  attach: (files: readonly File[]) => void,
  { isEnabled }: { isEnabled: boolean },
): void {
  const receive = useEffectEvent(attach);
  useEffect(() => (isEnabled ? incoming.on((files) => receive(files)) : undefined), [isEnabled]);
}
