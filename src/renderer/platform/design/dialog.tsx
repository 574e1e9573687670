import { X } from 'lucide-react';
import { Dialog as Primitive } from 'radix-ui';
import type { ReactNode } from 'react';
import { t } from '../locale/t.ts';
import { classNames } from './class-names.ts';
import { DialogContent } from './dialog-content.tsx';
import { IconButton } from './icon-button.tsx';
import { hasClosedTooltip } from './tooltip.tsx';

interface DialogProps {
  isOpen: boolean;
  onClose: () => void;
  title: string;
  description?: string;
  width?: 'normal' | 'wide';
  /** Names the close button. The default is "Close". */
  closeLabel?: string;
  /** Set it while a stray click beside the dialog would lose what the user has typed. */
  ignoresOutsideClicks?: boolean;
  /** Set it if the dialog opens by itself. A key or click that was meant for something else must press none of its buttons. */
  isUnexpected?: boolean;
  children?: ReactNode;
  /** The dialog's buttons, with the primary one last. */
  footer?: ReactNode;
}

export function Dialog(props: DialogProps) {
  const { isOpen, onClose, title, description, width = 'normal', children, footer } = props;
  const { closeLabel = t('common.close'), ignoresOutsideClicks, isUnexpected } = props;
  return (
    <Primitive.Root open={isOpen} onOpenChange={(open) => open || onClose()}>
      <Primitive.Portal>
        <Primitive.Overlay className="fixed inset-0 z-40 animate-appear bg-scrim" />
        <DialogContent
          className={classNames(
            'fixed inset-0 z-40 m-auto flex h-fit max-h-[85vh] w-[calc(100vw-2rem)] animate-rise flex-col rounded-card bg-raised shadow-floating outline-none',
            width === 'wide' ? 'max-w-3xl' : 'max-w-md',
          )}
          {...(!description && { 'aria-describedby': undefined })}
          {...(ignoresOutsideClicks && { onInteractOutside: prevent })}
          onOpenAutoFocus={isUnexpected ? focusDialog : focusContent}
          onKeyDown={(event) => {
            if (!hasClosedTooltip(event.nativeEvent)) return;
            // A dialog around this one stays open.
            event.stopPropagation();
            onClose();
          }}
        >
          <header className="pt-4 pr-14 pb-3 pl-5">
            <Primitive.Title className="text-title font-semibold wrap-anywhere">
              {title}
            </Primitive.Title>
            {description && (
              <Primitive.Description className="mt-1 text-muted">
                {description}
              </Primitive.Description>
            )}
          </header>
          {children && <div className="min-h-0 overflow-y-auto px-5 py-1">{children}</div>}
          <footer
            className={classNames(
              'flex flex-wrap justify-end gap-2 px-5 pt-4 pb-5 empty:pt-0',
              isUnexpected && 'animate-settle',
            )}
          >
            {footer}
          </footer>
          {/* The close button comes last, so that the initial focus goes to the dialog's content. */}
          <Primitive.Close asChild>
            <IconButton icon={X} label={closeLabel} className="absolute top-3 right-3" />
          </Primitive.Close>
        </DialogContent>
      </Primitive.Portal>
    </Primitive.Root>
  );
}

function prevent(event: Event): void {
  event.preventDefault();
}

const controls =
  ':is(button, input, textarea, select):enabled, a[href], [contenteditable], [tabindex="0"]';

/** While the content loads, the close button is alone, and a key that was meant for the content must not press it. */
function focusContent(event: Event): void {
  const dialog = event.currentTarget as HTMLElement;
  if (dialog.querySelectorAll(controls).length === 1) focusDialog(event);
}

function focusDialog(event: Event): void {
  event.preventDefault();
  (event.currentTarget as HTMLElement).focus();
}
