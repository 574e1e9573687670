import { useEffect, useEffectEvent } from 'react';
import { isMac } from '#renderer/platform/design/key-hint.tsx';
import { matchesShortcut } from '#renderer/platform/workbench/shortcuts.ts';
import { useConversationContext } from './use-conversation.ts';

/** Elements that keep their keys: dialogs, menus and text fields. Our own cards have no `data-state`. */
const keyOwners =
  '[role=dialog], [role=alertdialog][data-state], [role=menu], textarea, input:not([type=radio], [type=checkbox])';

/** Handles a shortcut in the message box and anywhere else outside of dialogs, menus and text fields. */
export function useShortcut(shortcut: string, onPress: (() => void) | undefined): void {
  const { composer } = useConversationContext();
  const handleKey = useEffectEvent((event: KeyboardEvent): void => {
    if (!onPress || event.defaultPrevented || event.isComposing || event.repeat) return;
    if (!matchesShortcut(event, shortcut, isMac)) return;
    const { target } = event;
    if (target !== composer.current && target instanceof Element && target.closest(keyOwners))
      return;
    event.preventDefault();
    onPress();
  });
  useEffect(() => {
    const listen = (event: KeyboardEvent): void => handleKey(event);
    window.addEventListener('keydown', listen);
    return () => window.removeEventListener('keydown', listen);
  }, []);
}
