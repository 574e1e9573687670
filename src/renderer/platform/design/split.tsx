import { useRef, type KeyboardEvent, type PointerEvent } from 'react';
import { classNames } from './class-names.ts';

interface SplitHandleProps {
  /** The accessible name of the pane that the handle resizes. */
  label: string;
  /** The pane's width in pixels. */
  size: number;
  min: number;
  max: number;
  /** The side of the handle on which the pane lies. */
  side: 'left' | 'right';
  onResize: (size: number) => void;
  /** The width that a double click restores. */
  defaultSize: number;
}

const keyboardStep = 16;

/** Renders the divider between two panes. It responds to dragging and to the arrow keys. */
export function SplitHandle(props: SplitHandleProps) {
  const { label, size, min, max, side, onResize, defaultSize } = props;
  const drag = useRef<{ pointer: number; size: number }>(undefined);
  const direction = side === 'left' ? 1 : -1;

  const resizeTo = (next: number): void => onResize(Math.round(Math.min(max, Math.max(min, next))));

  const handlePointerDown = (event: PointerEvent<HTMLDivElement>): void => {
    event.currentTarget.setPointerCapture(event.pointerId);
    drag.current = { pointer: event.clientX, size };
  };
  const handlePointerMove = (event: PointerEvent): void => {
    if (!drag.current) return;
    resizeTo(drag.current.size + (event.clientX - drag.current.pointer) * direction);
  };
  const handlePointerEnd = (): void => {
    drag.current = undefined;
  };
  const handleKeyDown = (event: KeyboardEvent): void => {
    const steps: Partial<Record<string, number>> = { ArrowLeft: -1, ArrowRight: 1 };
    const step = steps[event.key];
    if (step === undefined) return;
    event.preventDefault();
    resizeTo(size + step * direction * keyboardStep);
  };

  return (
    <div
      role="separator"
      aria-orientation="vertical"
      aria-label={label}
      aria-valuenow={size}
      aria-valuemin={min}
      aria-valuemax={max}
      tabIndex={0}
      onPointerDown={handlePointerDown}
      onPointerMove={handlePointerMove}
      onPointerUp={handlePointerEnd}
      onPointerCancel={handlePointerEnd}
      onDoubleClick={() => resizeTo(defaultSize)}
      onKeyDown={handleKeyDown}
      className={classNames(
        'relative z-10 -mx-1 w-2 shrink-0 cursor-col-resize touch-none',
        // A frame of another origin would take the pointer during a drag, so the handle covers the window.
        'active:before:fixed active:before:inset-0',
        'after:absolute after:inset-y-0 after:left-1 after:w-px after:bg-line after:transition-colors hover:after:bg-line-strong active:after:bg-accent',
      )}
    />
  );
}
