import type { LucideIcon } from 'lucide-react';
import type { ComponentProps, MouseEvent } from 'react';
import { classNames } from './class-names.ts';
import { Spinner } from './spinner.tsx';

const kinds = {
  /** Use "primary" for the main action of a screen. */
  primary: 'bg-accent text-on-accent hover:bg-accent-hover',
  secondary: 'border border-line-strong bg-raised hover:bg-sunken',
  quiet: 'text-muted hover:bg-hover hover:text-ink data-[state=open]:bg-hover',
  danger: 'bg-danger text-on-danger hover:bg-danger-hover',
};

export interface ButtonProps extends ComponentProps<'button'> {
  kind?: keyof typeof kinds;
  size?: 'small' | 'normal';
  icon?: LucideIcon;
  /** Shows a spinner and ignores clicks, but keeps the focus. */
  isBusy?: boolean;
}

export function Button({
  kind = 'secondary',
  size = 'normal',
  icon: Icon,
  isBusy = false,
  className,
  children,
  onClick,
  ...rest
}: ButtonProps) {
  const handleClick = (event: MouseEvent<HTMLButtonElement>): void => {
    if (isBusy) event.preventDefault();
    else onClick?.(event);
  };
  return (
    <button
      type="button"
      {...rest}
      aria-busy={isBusy || undefined}
      onClick={handleClick}
      className={classNames(
        'inline-flex shrink-0 items-center justify-center gap-1.5 rounded-control font-medium whitespace-nowrap transition-colors disabled:pointer-events-none disabled:opacity-50',
        size === 'small' ? 'h-7 px-2.5 text-small' : 'h-8 px-3',
        kinds[kind],
        className,
      )}
    >
      {isBusy ? <Spinner /> : Icon && <Icon size={16} aria-hidden />}
      {children}
    </button>
  );
}
