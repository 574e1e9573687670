import { ChevronDown, type LucideIcon } from 'lucide-react';
import {
  type ComponentProps,
  createContext,
  type ReactNode,
  type RefObject,
  useContext,
  useEffect,
  useState,
} from 'react';
import { Button } from '../design/button.tsx';
import { classNames } from '#renderer/platform/design/class-names.ts';
import { Menu, type MenuEntry, type MenuItem } from '../design/menu.tsx';
import { withLabel } from '../locale/format.ts';

/** Provides the message box, which gets the focus back when a toolbar menu closes. */
export const MessageBoxContext = createContext<RefObject<HTMLElement | null> | undefined>(
  undefined,
);

/** The menus that wait in the "+" menu, by their labels. It reads them when it opens. */
export type RestingMenus = Map<string, MenuItem>;

/** Provided by a message box with a "+" menu. */
export const RestingMenusContext = createContext<RestingMenus | undefined>(undefined);

interface ToolbarMenusProps {
  box: RefObject<HTMLElement | null>;
  children: ReactNode;
}

/** Surrounds the menus of a message box with a "+" menu. */
export function ToolbarMenus({ box, children }: ToolbarMenusProps) {
  const [restingMenus] = useState<RestingMenus>(() => new Map());
  return (
    <MessageBoxContext value={box}>
      <RestingMenusContext value={restingMenus}>{children}</RestingMenusContext>
    </MessageBoxContext>
  );
}

interface QuietMenuProps {
  /** The name of the setting. */
  label: string;
  /** The label of the current value. */
  value: string;
  icon?: LucideIcon;
  /** Takes the place of the label in a narrow composer. */
  narrowIcon?: LucideIcon;
  /** Shows only the icon where the composer has no room for all labels. */
  isShort?: boolean;
  /** True while the setting has its usual value. The menu then waits in the "+" menu. */
  isUsual?: boolean;
  /** Shows the current value in the warning colour, at every width. */
  isWarning?: boolean;
  entries: readonly MenuEntry[];
  align?: ComponentProps<typeof Menu>['align'];
}

/** A label is there whole or not at all. Two or more of them need a wider toolbar than one. */
const shortLabel =
  'max-w-32 @max-md:hidden @max-2xl:group-has-[[data-short]~[data-short]]/toolbar:hidden';

/** A low-emphasis menu in the composer's toolbar. */
export function QuietMenu({
  label,
  value,
  icon,
  narrowIcon: NarrowIcon,
  isShort,
  isUsual,
  isWarning,
  entries,
  align,
}: QuietMenuProps) {
  const messageBox = useContext(MessageBoxContext);
  const restingMenus = useContext(RestingMenusContext);
  const isResting = isUsual && restingMenus !== undefined;
  useEffect(() => {
    if (!isResting) return;
    restingMenus.set(label, { label, icon, entries });
    return () => void restingMenus.delete(label);
  });
  if (isResting) return null;
  return (
    <Menu entries={entries} align={align} focusAfter={messageBox}>
      <Button
        kind="quiet"
        icon={icon}
        aria-label={withLabel(label, value)}
        data-short={isShort}
        className={classNames(
          'max-w-64 min-w-0 px-2',
          isWarning ? 'bg-warning-soft! text-warning!' : 'shrink!',
        )}
      >
        {NarrowIcon && <NarrowIcon size={16} aria-hidden className="hidden @max-md:block" />}
        <span
          className={classNames(
            'truncate',
            isShort && !isWarning && shortLabel,
            NarrowIcon && '@max-md:hidden',
          )}
        >
          {value}
        </span>
        <ChevronDown size={14} aria-hidden className="-mx-0.5" />
      </Button>
    </Menu>
  );
}
