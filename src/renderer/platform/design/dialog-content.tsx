import { Dialog } from 'radix-ui';
import { useState, type ComponentProps } from 'react';

/** The part of a dialog that is seen, for dialogs that no button of their own opens. */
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

/** Gives the focus back to who had it when the component came, unless somebody else has taken it. */
export function useReturnFocus(): (event: Event) => void {
  const [before] = useState(() => document.activeElement);
  return (event) => {
    event.preventDefault();
    if (document.activeElement === document.body) (before as HTMLElement | null)?.focus();
  };
}

/** The dialogs of the desktop, as for files, stand beside the page. Whoever uses one comes back to this one. */
function stayForDesktop(event: Event): void {
  if (!document.body.contains(event.target as Node)) event.preventDefault();
}
