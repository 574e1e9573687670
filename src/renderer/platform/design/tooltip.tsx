import { Tooltip as Primitive } from 'radix-ui';
import type { FocusEvent, ReactElement, ReactNode } from 'react';
import { isFocusMarked } from './focus-mark.ts';
import { KeyHint } from './key-hint.tsx';

export function TooltipProvider({ children }: { children: ReactNode }) {
  return (
    <Primitive.Provider delayDuration={500} skipDelayDuration={200}>
      {children}
    </Primitive.Provider>
  );
}

interface TooltipProps {
  text: string;
  shortcut?: string;
  side?: 'top' | 'right' | 'bottom' | 'left';
  /** What is explained; it must take a ref and pass on its properties. */
  children: ReactElement;
}

export function Tooltip({ text, shortcut, side = 'bottom', children }: TooltipProps) {
  return (
    <Primitive.Root>
      <Primitive.Trigger asChild onFocus={keepQuiet}>
        {children}
      </Primitive.Trigger>
      <Primitive.Portal>
        <Primitive.Content
          side={side}
          sideOffset={6}
          collisionPadding={8}
          className="z-50 flex max-w-72 animate-appear gap-2 rounded-control bg-ink px-2 py-1 text-small text-canvas"
        >
          {text}
          {shortcut && <KeyHint shortcut={shortcut} />}
        </Primitive.Content>
      </Primitive.Portal>
    </Primitive.Root>
  );
}

/** The focus often moves by itself, as when a dialog opens. Only who comes with the keyboard is told. */
function keepQuiet(event: FocusEvent): void {
  if (!isFocusMarked(event.currentTarget)) event.preventDefault();
}
