import { ChevronDown, type LucideIcon } from 'lucide-react';
import { createContext, useContext, type ComponentProps, type RefObject } from 'react';
import { Button } from '../design/button.tsx';
import { classNames } from '#renderer/platform/design/class-names.ts';
import { Menu, type MenuEntry } from '../design/menu.tsx';
import { withLabel } from '../locale/format.ts';

/** Provides the message box, which gets the focus back when a toolbar menu closes. */
export const MessageBoxContext = createContext<RefObject<HTMLElement | null> | undefined>(
  undefined,
);

interface QuietMenuProps {
  /** The name of the setting. */
  label: string;
  /** The label of the current value. */
  value: string;
  icon?: LucideIcon;
  /** Shows only the icon when the composer is narrow. */
  isShort?: boolean;
  /** Shows the current value in the warning colour, at every width. */
  isWarning?: boolean;
  entries: readonly MenuEntry[];
  align?: ComponentProps<typeof Menu>['align'];
}

/** A low-emphasis menu in the composer's toolbar. */
export function QuietMenu({
  label,
  value,
  icon,
  isShort,
  isWarning,
  entries,
  align,
}: QuietMenuProps) {
  return (
    <Menu entries={entries} align={align} focusAfter={useContext(MessageBoxContext)}>
      <Button
        kind="quiet"
        icon={icon}
        aria-label={withLabel(label, value)}
        className={classNames(
          'max-w-64 min-w-0 px-2',
          isWarning ? 'bg-warning-soft! text-warning!' : 'shrink!',
        )}
      >
        <span className={isShort && !isWarning ? 'truncate @max-lg:hidden' : 'truncate'}>
          {value}
        </span>
        <ChevronDown size={14} aria-hidden className="-mx-0.5" />
      </Button>
    </Menu>
  );
}
