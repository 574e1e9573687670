import { Tooltip as Primitive } from 'radix-ui';
import { type FocusEvent, type ReactElement, type ReactNode, useState } from 'react';
import { isFocusMarked } from './focus-mark.ts';
import { KeyHint } from './key-hint.tsx';

export function TooltipProvider({ children }: { children: ReactNode }) {
  return (
    <Primitive.Provider delayDuration={500} skipDelayDuration={200}>
      {children}
    </Primitive.Provider>
  );
}

const closingKeys = new WeakSet<Event>();

/** Returns whether the key has closed a tooltip. Users mean what lies below it, such as a dialog. */
export function hasClosedTooltip(key: Event): boolean {
  return closingKeys.has(key);
}

interface TooltipProps {
  text: string;
  shortcut?: string;
  side?: 'top' | 'right' | 'bottom' | 'left';
  /** Keeps the tooltip closed while there is nothing to explain. */
  isDisabled?: boolean;
  /** The element that the tooltip describes. It must accept a ref and forward its props. */
  children: ReactElement;
}

export function Tooltip({ text, shortcut, side = 'bottom', isDisabled, children }: TooltipProps) {
  const [isOpen, setIsOpen] = useState(false);
  return (
    <Primitive.Root open={isOpen && !isDisabled} onOpenChange={setIsOpen}>
      <Primitive.Trigger asChild onFocus={keepQuiet}>
        {children}
      </Primitive.Trigger>
      <Primitive.Portal>
        <Primitive.Content
          side={side}
          sideOffset={6}
          collisionPadding={8}
          onEscapeKeyDown={(event) => void closingKeys.add(event)}
          className="z-50 flex max-w-72 animate-appear gap-2 rounded-control bg-ink px-2 py-1 text-small text-canvas"
        >
          {text}
          {shortcut && <KeyHint shortcut={shortcut} />}
        </Primitive.Content>
      </Primitive.Portal>
    </Primitive.Root>
  );
}

/**
 * Suppresses the tooltip when the focus moves by script, as when a dialog opens. Keyboard navigation still shows
 * it.
 */
function keepQuiet(event: FocusEvent): void {
  if (!isFocusMarked(event.currentTarget)) event.preventDefault();
}
