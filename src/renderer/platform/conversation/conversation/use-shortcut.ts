import { useEffect, useEffectEvent, useRef } from 'react';
import { isMac } from '#renderer/platform/design/key-hint.tsx';
import {
  hasKeyOwner,
  listenForKeys,
  matchesShortcut,
} from '#renderer/platform/workbench/shortcuts.ts';
import { useConversationContext } from './use-conversation.ts';

/** In milliseconds. The buttons of a card ignore clicks for as long (`animate-settle`). */
const settlingTime = 400;

interface ShortcutOptions {
  /** Set by cards. A key that is pressed as soon as one appears was meant for the card before it, and does nothing. */
  isOfCard?: boolean;
}

/** Handles a shortcut in the message box and anywhere else outside of dialogs, menus, frames and text fields. */
export function useShortcut(
  shortcut: string,
  onPress: (() => void) | undefined,
  { isOfCard = false }: ShortcutOptions = {},
): void {
  const { composer } = useConversationContext();
  const shownAt = useRef(Infinity);
  useEffect(() => void (shownAt.current = performance.now()), []);
  const handleKey = useEffectEvent((event: KeyboardEvent): void => {
    if (!onPress || !matchesShortcut(event, shortcut, isMac)) return;
    if (hasKeyOwner(event, composer.current)) return;
    event.preventDefault();
    if (!isOfCard || performance.now() - shownAt.current >= settlingTime) onPress();
  });
  useEffect(() => listenForKeys((event) => handleKey(event)), []);
}
