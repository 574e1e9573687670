import type { LucideIcon } from 'lucide-react';
import type { ComponentProps } from 'react';
import { classNames } from './class-names.ts';
import { Tooltip } from './tooltip.tsx';

const kinds = {
  quiet: 'text-muted hover:bg-hover hover:text-ink',
  secondary: 'bg-pressed text-ink hover:bg-line-strong',
  primary: 'bg-accent text-on-accent hover:bg-accent-hover',
};

interface IconButtonProps extends Omit<ComponentProps<'button'>, 'children'> {
  kind?: keyof typeof kinds;
  icon: LucideIcon;
  /** The accessible name, which is also the tooltip. */
  label: string;
  shortcut?: string;
  size?: 'small' | 'normal';
  tooltipSide?: ComponentProps<typeof Tooltip>['side'];
}

export function IconButton({
  kind = 'quiet',
  icon: Icon,
  label,
  shortcut,
  size = 'normal',
  tooltipSide,
  className,
  ...rest
}: IconButtonProps) {
  return (
    <Tooltip text={label} shortcut={shortcut} side={tooltipSide}>
      <button
        type="button"
        aria-label={label}
        {...rest}
        className={classNames(
          'inline-flex shrink-0 items-center justify-center rounded-control transition-colors disabled:pointer-events-none disabled:opacity-50 aria-pressed:bg-pressed aria-pressed:text-ink data-[state=open]:bg-hover',
          size === 'small' ? 'size-6' : 'size-8',
          kinds[kind],
          className,
        )}
      >
        <Icon size={16} aria-hidden />
      </button>
    </Tooltip>
  );
}
