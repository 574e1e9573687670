import { useEffect, useEffectEvent } from 'react';
import { Emitter } from '#shared/async/emitter.ts';

const incoming = new Emitter<readonly File[]>();

/** Attaches files to the message that the user is writing. Returns false if no message box is shown. */
export function attachToOpenComposer(files: readonly File[]): boolean {
  const { hasListeners } = incoming;
  incoming.emit(files);
  return hasListeners;
}

/** Receives the files that other features attach while the message box is shown. */
export function useIncomingFiles(attach: (files: readonly File[]) => void): void {
  const receive = useEffectEvent(attach);
  useEffect(() => incoming.on((files) => receive(files)), []);
}
