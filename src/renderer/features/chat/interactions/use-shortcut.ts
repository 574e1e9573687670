import { useEffect, useEffectEvent } from 'react';
import { isMac } from '#renderer/platform/design/key-hint.tsx';
import { matchesShortcut } from '#renderer/platform/workbench/shortcuts.ts';

/** A key that works wherever the focus is, as long as the component is shown and nobody else takes it. */
export function useShortcut(shortcut: string, onPress: () => void): void {
  const press = useEffectEvent(onPress);
  useEffect(() => {
    const listen = (event: KeyboardEvent): void => {
      if (event.defaultPrevented || event.isComposing || event.repeat) return;
      if (!matchesShortcut(event, shortcut, isMac)) return;
      event.preventDefault();
      press();
    };
    window.addEventListener('keydown', listen);
    return () => window.removeEventListener('keydown', listen);
  }, [shortcut]);
}
