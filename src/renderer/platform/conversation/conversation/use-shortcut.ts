import { useEffect, useEffectEvent, useRef } from 'react';
import { isMac } from '#renderer/platform/design/key-hint.tsx';
import { matchesShortcut } from '#renderer/platform/workbench/shortcuts.ts';
import { useConversationContext } from './use-conversation.ts';

/** Elements that keep their keys: dialogs, menus and text fields. Our own cards have no `data-state`. */
const keyOwners =
  '[role=dialog], [role=alertdialog][data-state], [role=menu], textarea, input:not([type=radio], [type=checkbox])';

/** In milliseconds. The buttons of a card ignore clicks for as long (`animate-settle`). */
const settlingTime = 400;

interface ShortcutOptions {
  /** Set by cards. A key that is pressed as soon as one appears was meant for the card before it, and does nothing. */
  isOfCard?: boolean;
}

/** Handles a shortcut in the message box and anywhere else outside of dialogs, menus and text fields. */
export function useShortcut(
  shortcut: string,
  onPress: (() => void) | undefined,
  { isOfCard = false }: ShortcutOptions = {},
): void {
  const { composer } = useConversationContext();
  const shownAt = useRef(Infinity);
  useEffect(() => void (shownAt.current = performance.now()), []);
  const handleKey = useEffectEvent((event: KeyboardEvent): void => {
    if (!onPress || event.defaultPrevented || event.isComposing || event.repeat) return;
    if (!matchesShortcut(event, shortcut, isMac)) return;
    const { target } = event;
    if (target !== composer.current && target instanceof Element && target.closest(keyOwners))
      return;
    event.preventDefault();
    if (!isOfCard || performance.now() - shownAt.current >= settlingTime) onPress();
  });
  useEffect(() => {
    const listen = (event: KeyboardEvent): void => handleKey(event);
    window.addEventListener('keydown', listen);
    return () => window.removeEventListener('keydown', listen);
  }, []);
}
