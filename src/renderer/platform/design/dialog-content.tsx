import { Dialog } from 'radix-ui';
import { useState, type ComponentProps } from 'react';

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
  const [before] = useState(() => document.activeElement);
  return (event) => {
    event.preventDefault();
    if (document.activeElement === document.body) (before as HTMLElement | null)?.focus();
  };
}

/** Keeps this dialog open while the user interacts with a shell dialog, such as the file picker. */
function stayForDesktop(event: Event): void {
  if (!document.body.contains(event.target as Node)) event.preventDefault();
}
