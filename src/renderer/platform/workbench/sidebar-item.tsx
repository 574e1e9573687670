import type { LucideIcon } from 'lucide-react';
import type { ComponentProps, ReactNode } from 'react';
import { classNames } from '../design/class-names.ts';
import { KeyHint } from '../design/key-hint.tsx';

interface SidebarItemProps extends ComponentProps<'button'> {
  icon?: LucideIcon;
  label: string;
  shortcut?: string;
  badge?: ReactNode;
  /** True when the item's view is shown in the main area. */
  isActive?: boolean;
}

/** Renders a navigation row of the sidebar. */
export function SidebarItem(props: SidebarItemProps) {
  const { icon: Icon, label, shortcut, badge, isActive, className, ...rest } = props;
  return (
    <button
      type="button"
      aria-current={isActive ? 'page' : undefined}
      {...rest}
      className={classNames(
        'group flex h-8 w-full items-center gap-2 rounded-control px-2 text-left transition-colors hover:bg-hover aria-[current=page]:bg-pressed',
        className,
      )}
    >
      {Icon && <Icon size={16} className="text-muted" aria-hidden />}
      <span className="min-w-0 flex-1 truncate">{label}</span>
      {badge}
      {shortcut && (
        <span className="invisible text-muted group-hover:visible">
          <KeyHint shortcut={shortcut} />
        </span>
      )}
    </button>
  );
}
