import { ChevronDown, type LucideIcon } from 'lucide-react';
import { createContext, useContext, type ComponentProps, type RefObject } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { Menu, type MenuEntry } from '#renderer/platform/design/menu.tsx';

/** Where somebody writes who chooses something for what they write: they go on there. */
export const WritingContext = createContext<RefObject<HTMLElement | null> | undefined>(undefined);

interface QuietMenuProps {
  /** What is chosen here. */
  label: string;
  /** What is chosen now. */
  value: string;
  icon?: LucideIcon;
  /** Where there is little room, the icon alone stands for it. */
  isShort?: boolean;
  entries: readonly MenuEntry[];
  align?: ComponentProps<typeof Menu>['align'];
}

/** A choice inside the frame of the composer, hardly seen until it is needed. */
export function QuietMenu({ label, value, icon, isShort, entries, align }: QuietMenuProps) {
  return (
    <Menu entries={entries} align={align} focusAfter={useContext(WritingContext)}>
      <Button
        kind="quiet"
        icon={icon}
        aria-label={`${label}: ${value}`}
        className="max-w-64 min-w-0 shrink! px-2"
      >
        <span className={isShort ? 'truncate @max-lg:hidden' : 'truncate'}>{value}</span>
        <ChevronDown size={14} aria-hidden className="-mx-0.5" />
      </Button>
    </Menu>
  );
}
