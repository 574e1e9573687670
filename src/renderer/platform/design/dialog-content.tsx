import { Dialog } from 'radix-ui';
import { useEffect, useState, type ComponentProps } from 'react';

/** Renders the content of a dialog that has no trigger button. */
export function DialogContent(props: ComponentProps<typeof Dialog.Content>) {
  return (
    <Dialog.Content
      onInteractOutside={stayForDesktop}
      onEscapeKeyDown={stayForDesktop}
      onCloseAutoFocus={useReturnFocus()}
      {...props}
    />
  );
}

/** Returns a handler that restores the focus to where it was at mount, unless another element has taken it. */
export function useReturnFocus(): (event: Event) => void {
  const [before] = useState(findFocus);
  return (event) => {
    event.preventDefault();
    restoreFocus(before);
  };
}

/** Restores the focus when the component is removed. It is for dialogs that replace each other. */
export function useFocusAfterwards(): void {
  const [before] = useState(findFocus);
  useEffect(() => () => restoreFocus(before), [before]);
}

/** Finds the focused element, or the button of a menu that has the focus, because menus close. */
function findFocus() {
  const focused = document.activeElement as HTMLElement | null;
  const buttonId = focused?.closest('[role=menu]')?.getAttribute('aria-labelledby');
  const element = (buttonId && document.getElementById(buttonId)) || focused;
  return { element, row: element?.closest('li') };
}

/** The dialog may have replaced the button that opened it, and then another one in its row gets the focus. */
function restoreFocus({ element, row }: ReturnType<typeof findFocus>): void {
  if (document.activeElement !== document.body) return;
  const target = element?.isConnected ? element : row?.querySelector('button');
  target?.focus();
}

/** Keeps this dialog open while the user interacts with a shell dialog, such as the file picker. */
function stayForDesktop(event: Event): void {
  if (!document.body.contains(event.target as Node)) event.preventDefault();
}
