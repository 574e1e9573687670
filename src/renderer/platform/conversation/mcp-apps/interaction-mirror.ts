import { type RefObject, useEffect, useEffectEvent, useRef } from 'react';
import type { PendingInteraction } from '#shared/chat-session/interactions.ts';
import { useConversationState } from '../conversation/use-conversation.ts';
import { useMcpAppReadySignal } from './use-ready-signal.ts';

/** What the conversation waits for, as a view may show it. */
export interface MirroredInteractions {
  questions: readonly PendingInteraction[];
  confirmations: readonly PendingInteraction[];
}

interface Mirror {
  iframeRef: RefObject<HTMLIFrameElement | null>;
  /** Only views of the product's own packages may see what the user is being asked. */
  enabled: boolean;
  serverName: string;
  /** Identifies the frame's document. */
  routeId: string;
  isAlive: () => boolean;
  deliver: (interactions: MirroredInteractions) => void;
}

/** Keeps a view informed of the conversation's open questions and approvals. */
export function useInteractionMirror(mirror: Mirror): void {
  const { iframeRef, enabled, serverName, routeId } = mirror;
  const interactions = useConversationState((state) => state.interactions);
  const isActive = enabled && serverName !== '' && routeId !== '';
  const isReplayed = useRef(false);
  const send = (): void => {
    if (!mirror.isAlive()) return;
    mirror.deliver({
      questions: interactions.filter(({ kind }) => kind === 'question'),
      confirmations: interactions.filter(({ kind }) => kind !== 'question'),
    });
  };
  const sync = useEffectEvent(send);
  const replay = (): void => {
    isReplayed.current = true;
    send();
  };
  useMcpAppReadySignal(iframeRef, replay, isActive, routeId);

  useEffect(() => {
    if (isActive && isReplayed.current) sync();
  }, [isActive, interactions]);

  // A view that was kept while the user was elsewhere has given its signal already.
  const resume = useEffectEvent(() => mirror.isAlive() && replay());
  useEffect(() => {
    if (isActive) resume();
  }, [isActive, routeId]);

  useEffect(() => {
    const iframe = iframeRef.current;
    if (!isActive || !iframe) return undefined;
    let hasLoaded = false;
    // A new document gets the whole lists once it is ready.
    const load = (): void => {
      if (hasLoaded) isReplayed.current = false;
      hasLoaded = true;
    };
    iframe.addEventListener('load', load);
    return () => {
      isReplayed.current = false;
      iframe.removeEventListener('load', load);
    };
  }, [iframeRef, isActive, routeId]);
}
